/*
 * Checks for each listed tool that the input schema declared to the model equals the one derived
 * from its zod validator. Validators are gathered by tool name, converted to JSON Schema and
 * reduced by a recursive walk to the form that the declarations use. Accepted deviations are
 * entered by path in one table, so a bound changed on one side alone fails under the tool's name.
 */
import { expect, test } from 'vitest'
import * as z from 'zod'
import { DYNAMIC_TOOLS } from '../../shared/daemon/tool-names.ts'
import { MANAGER_DEFINITIONS } from './dynamic/dynamic-definitions.ts'
import { DYNAMIC_TOOL_SPECS } from './dynamic/dynamic-tool-specs.ts'
import type { JsonSchema } from './json-schema.ts'
import { LOCAL_TOOL_DEFINITIONS, REPORT_CHECKPOINT_TOOL } from './local-definitions.ts'
import { schemas } from './validate-call.ts'

const validators: Record<string, z.ZodType> = {
  ...schemas,
  ...Object.fromEntries(DYNAMIC_TOOLS.map(name => [name, DYNAMIC_TOOL_SPECS[name].args])),
}
const definitions = [...LOCAL_TOOL_DEFINITIONS, REPORT_CHECKPOINT_TOOL, ...MANAGER_DEFINITIONS]

/** Where the model is told more, or less, than the validator holds it to. */
const differences: Record<string, Record<string, unknown>> = {
  'shell_command.sandbox_permissions': { uniqueItems: true },
  'create_artifact.source_references[].title': { minLength: undefined },
  'memory_commit.summary': { maxLength: 2000 },
  memory_commit: { additionalProperties: false },
  request_browser_takeover: { additionalProperties: false },
  'create_task.title': { description: expect.stringContaining('Not a sentence') },
  'connector.input': { additionalProperties: undefined },
}

/** A validator as the model would be told it, without what only the converter adds. */
function toldAs(schema: JsonSchema, path: string): JsonSchema {
  // Drops keywords of the schema only. A tool argument that is itself called `pattern` survives,
  // since the map of properties is rebuilt name by name and just its values come back through
  // here.
  const { $schema, pattern, propertyNames, oneOf, properties, items, ...rest } = schema
  const branches = (rest.anyOf ?? oneOf) as JsonSchema[] | undefined
  // Zod gives an integer without an upper bound this maximum; a real bound such as 2000 stays and
  // is compared.
  if (rest.maximum === Number.MAX_SAFE_INTEGER) delete rest.maximum
  return {
    ...rest,
    ...(branches && { anyOf: branches.map(branch => toldAs(branch, path)) }),
    ...(items !== undefined && { items: toldAs(items as JsonSchema, `${path}[]`) }),
    ...(properties !== undefined && {
      properties: Object.fromEntries(
        Object.entries(properties as Record<string, JsonSchema>).map(([name, field]) => [
          name,
          toldAs(field, `${path}.${name}`),
        ]),
      ),
    }),
    ...differences[path],
  }
}

test.each(definitions.map(tool => [tool.name, tool] as const))(
  'the model is told what %s accepts',
  (name, { input_schema }) => {
    const validator = validators[name]
    if (!validator) throw new Error(`${name} has no validator`)
    // `toEqual` skips keys whose value is undefined, so an entry such as `minLength: undefined` in
    // the table takes the keyword away.
    expect(input_schema).toEqual(toldAs(z.toJSONSchema(validator, { io: 'input' }), name))
  },
)
