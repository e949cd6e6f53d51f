import { type GitSandbox, quoted } from './run-git.ts'

interface LargeFilesApart {
  commonGitDir: string
  /** Where git-lfs stored them. */
  folder: string
}

/** A line that tells a file's hash and place, if git-lfs would look for that content there. */
const IN_PLACE = String.raw`^\(\([0-9a-f]\{2\}\)\([0-9a-f]\{2\}\)[0-9a-f]*\)  \./\2/\3/\1$`

/**
 * Gives a repository the large files that git-lfs stored in a folder apart. A program that a task had git run can have
 * written there too. So the folder is copied first, and then cleared of links, which could lead to the repository's own
 * files, and of what the repository has already. All that is left must be named by the hash of its content.
 */
export async function takeInLargeFiles(
  { shell }: GitSandbox,
  { commonGitDir, folder }: LargeFilesApart,
): Promise<void> {
  // All files together: to start a few programs for each of them would take longer than git-lfs did.
  const { exitCode, stderr } = await shell.run(`(
    stored=${quoted(folder)}/objects
    lfs=${quoted(commonGitDir)}/lfs
    incoming=$lfs/orvo-incoming
    clear() { chmod -R u+rwX "$incoming"; rm -rf "$incoming"; } 2> /dev/null
    clear
    [ -d "$stored" ] && [ ! -L "$stored" ] || exit 0
    mkdir -p "$lfs/objects" "$incoming" && cp -R "$stored/." "$incoming" && chmod -R u+rwX "$incoming" &&
    cd "$incoming" && find . ! -type f ! -type d -delete &&
    for file in */*/*; do [ ! -e "$lfs/objects/$file" ] || printf '%s\\0' "$file"; done | xargs -0 rm -f -- &&
    find . -type d -empty -delete &&
    sum=$(command -v sha256sum || { command -v shasum && echo -a 256; }) &&
    ! find . -type f -exec $sum {} + | grep -v '${IN_PLACE}' >&2 &&
    # By a hard link, where the disk knows them, a file appears in its place as a whole.
    { cp -Rln . "$lfs/objects" || cp -Rn . "$lfs/objects"; }
    code=$?
    clear
    exit $code)`)
  if (exitCode !== 0) throw new Error(`The repository could not take the new large files. ${stderr.trim()}`)
}
