/**
 * Lets TypeScript treat an import marked ?script as a string.
 */
declare module '*.ts?script' {
  const text: string
  export default text
}
