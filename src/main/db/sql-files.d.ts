/**
 * Lets TypeScript accept an import ending in `.sql?raw` as a module whose default export is a
 * string.
 */
declare module '*.sql?raw' {
  const text: string
  export default text
}
