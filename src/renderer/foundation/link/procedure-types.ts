import type { AppRouter } from '../../../main/ipc/router/app-router.ts'
import type { ProcedureType } from '../../../shared/ipc/procedure-messages.ts'

/** The router's tree as a union with one member for each procedure. */
type Flatten<Tree, Prefix extends string = ''> = {
  [Name in keyof Tree & string]: Tree[Name] extends {
    _def: { type: infer Type; $types: { input: infer Input; output: infer Output } }
  }
    ? { path: `${Prefix}${Name}`; type: Type; input: Input; output: Output }
    : Flatten<Tree[Name], `${Prefix}${Name}.`>
}[keyof Tree & string]

type Catalogue = { [Procedure in Flatten<AppRouter['_def']['record']> as Procedure['path']]: Procedure }

/** The dotted paths of all procedures, or of those of one type. */
export type Path<Type extends ProcedureType = ProcedureType> = {
  [P in keyof Catalogue]: Catalogue[P]['type'] extends Type ? P : never
}[keyof Catalogue]

export type InputOf<P extends Path> = Catalogue[P]['input']

/** What a query or mutation answers; of a subscription, one value. */
export type OutputOf<P extends Path> =
  Catalogue[P]['output'] extends AsyncIterable<infer Value> ? Value : Catalogue[P]['output']

/** The input as arguments: it may be left out only where the procedure takes none. */
export type InputArguments<P extends Path> =
  undefined extends InputOf<P> ? [input?: InputOf<P>] : [input: InputOf<P>]
