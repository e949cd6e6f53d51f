const EXECUTABLE_ARTIFACT_EXTENSIONS = [
  '.app .command .sh .bash .zsh .csh .ksh .tool .scpt .applescript .workflow .action .osascript .pkg .mpkg .dmg .jar',
  '.term .terminal .webloc .inetloc .fileloc .url',
  '.py .pl .rb .php .lua',
  '.exe .bat .cmd .com .msi .scr .ps1 .vbs .js .jse .wsf',
  ...(process.platform === 'linux' ? ['.desktop'] : []),
].flatMap(group => group.split(' '))

/** Whether the system's opener would run this file, outside any sandbox, or whatever it points at. */
export const wouldRunAsProgram = (name: string): boolean =>
  EXECUTABLE_ARTIFACT_EXTENSIONS.some(extension => name.toLowerCase().endsWith(extension))
