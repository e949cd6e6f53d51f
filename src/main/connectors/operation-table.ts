/*
 * Turns a table of operations into a connector adapter. `read` and `write` build the rows and fix
 * their risk and approval; `TableAdapter` finds a row by name, demands approval for writes and
 * passes the row its api and the input. Input is parsed by the row itself, both when it is only
 * asserted and when it is performed, so `run` never sees raw input.
 */
import type * as z from 'zod'
import type { ConnectorStatus } from '../../shared/connections.ts'
import { ConnectorApprovalRequiredError, ConnectorError } from './connector-error.ts'
import type { ConnectorAdapter, ConnectorInvokeRequest, ConnectorOperation } from './contract.ts'

/** One row of an adapter's table. `Api` is whatever reaches the service: an HTTP client, a script runner. */
export interface Operation<Api> {
  declared: ConnectorOperation
  /** Throws unless the operation can run with this input. */
  assertInput(input: unknown): void
  perform(api: Api, input: unknown): unknown
}

interface Definition<Api, Input extends z.ZodObject> {
  title: string
  /** The fields of the input are added to it. */
  description: string
  input: Input
  /** Refuses what the schema cannot tell, before the person is asked. */
  check?(input: z.output<Input>): void
  run(api: Api, input: z.output<Input>): unknown
}

export const read = <Api, Input extends z.ZodObject>(
  name: string,
  definition: Definition<Api, Input>,
): Operation<Api> => operation(definition, { name, risk: 'read', requiresApproval: false })

export const write = <Api, Input extends z.ZodObject>(
  name: string,
  definition: Definition<Api, Input> & { allowTaskGrant?: true },
): Operation<Api> => operation(definition, { name, risk: 'write', requiresApproval: true })

function operation<Api, Input extends z.ZodObject>(
  { description, input: schema, check, run, ...shown }: Definition<Api, Input>,
  kind: Pick<ConnectorOperation, 'name' | 'risk' | 'requiresApproval'>,
): Operation<Api> {
  // The schema goes first, so `check` can rely on parsed fields with their defaults filled in,
  // such as an empty list for an absent "cc".
  const checked = (given: unknown) => {
    const input = validated(schema, given)
    check?.(input)
    return input
  }
  // `shown` is what is left of the definition, such as the title and `allowTaskGrant`; the schema
  // and the functions stay out of what is declared.
  return {
    declared: { ...kind, ...shown, description: `${description} Takes ${inputFields(schema)}.` },
    assertInput: checked,
    // Parses again, as `invoke` does not require an earlier `assertInput`. An absent "limit" with
    // a default of 20 reaches `run` as 20.
    perform: (api, given) => run(api, checked(given)),
  }
}

/** An adapter that is its table of operations. It checks the approval again: a caller may have bypassed the registry. */
export abstract class TableAdapter<Api> implements ConnectorAdapter {
  readonly id: string
  readonly label: string
  readonly operations: readonly ConnectorOperation[]
  readonly #table: readonly Operation<Api>[]
  readonly #api: Api

  constructor({ id, label }: { id: string; label: string }, table: readonly Operation<Api>[], api: Api) {
    this.id = id
    this.label = label
    this.operations = table.map(({ declared }) => declared)
    this.#table = table
    this.#api = api
  }

  abstract status(): Promise<ConnectorStatus>
  abstract revoke(): Promise<void>

  /**
   * An omitted input counts as an empty object, so operations without required fields need none.
   * The default does not replace null, which the schema then refuses.
   */
  assertInput(operation: string, input: unknown = {}): void {
    this.#row(operation).assertInput(input)
  }

  async invoke({ operation, input = {}, approved }: ConnectorInvokeRequest): Promise<unknown> {
    const row = this.#row(operation)
    // Only a literal `true` counts as approval. This comes before the input is parsed, so an
    // unapproved write with bad input fails for lack of approval.
    if (row.declared.risk === 'write' && approved !== true)
      throw new ConnectorApprovalRequiredError(operation)
    return row.perform(this.#api, input)
  }

  #row(operation: string): Operation<Api> {
    const row = this.#table.find(({ declared }) => declared.name === operation)
    if (!row) throw new ConnectorError('OPERATION_NOT_FOUND', this.describeUnknown(operation))
    return row
  }

  protected describeUnknown(operation: string): string {
    return `${this.label} has no operation "${operation}".`
  }
}

/**
 * Reports all complaints at once, each on its own line below the expected fields. One within a
 * list reads like "to.0: ..."; one about the input as a whole has no path and stands alone.
 */
function validated<Input extends z.ZodObject>(schema: Input, given: unknown): z.output<Input> {
  const parsed = schema.safeParse(given)
  if (parsed.success) return parsed.data
  const complaints = parsed.error.issues.map(({ path, message }) =>
    path.length > 0 ? `${path.join('.')}: ${message}` : message,
  )
  throw new Error([`This operation takes ${inputFields(schema)}.`, ...complaints].join('\n'))
}

/** As in "to: string[], cc?: string[], subject". */
function inputFields({ shape }: z.ZodObject): string {
  const fields = Object.entries<z.ZodType>(shape).map(([name, field]) => {
    // Asks the schema by trying a value instead of inspecting its type, so a field with a default
    // is marked "?" just like an optional one.
    const isOptional = field.safeParse(undefined).success
    // The sample has one element, so that a list that must not be empty can still accept it.
    const isList = field.safeParse(['text']).success
    return `${name}${isOptional ? '?' : ''}${isList ? ': string[]' : ''}`
  })
  return fields.join(', ') || 'no input'
}
