import { names } from '../../node/sandbox/programs.ts'

/** What a program may be given while it only reads. */
export interface HarmlessOptions {
  /** Short options without a value. */
  flags: string
  /** Short options that take the rest of their word, or else the next one, as a value. */
  valued?: string
  /** Long options; with "=value" only that value is harmless. */
  long?: ReadonlySet<string>
  /** Judges the words that are neither options nor their values. */
  operands?: (operands: readonly string[]) => boolean
}

const atMostOne = (operands: readonly string[]) => operands.length <= 1

/**
 * Programs that read, but that some option or operand makes write a file or run another program. Only the options
 * listed here pass, so one that is abbreviated, or that a later version brings, goes to the person. Programs that
 * are not listed do nothing but read, whatever they are given.
 */
export const HARMLESS_OPTIONS: Readonly<Record<string, HarmlessOptions>> = {
  ack: {
    flags: 'cfhHilLnoQsvwx1',
    valued: 'ABCgm',
    long: names(`
      after-context before-context context count files-with-matches files-without-matches
      ignore-case literal nocolor nofilter nogroup noheading smart-case word-regexp
    `),
  },
  ag: {
    flags: 'acfFhHilLnoQrRsSuUvw0',
    valued: 'ABCgGm',
    long: names(`
      after before case-sensitive column context count depth files-with-matches
      files-without-matches hidden ignore ignore-case literal max-count nobreak nocolor nogroup
      noheading numbers smart-case stats vimgrep word-regexp
    `),
  },
  bat: {
    flags: 'AnpPS',
    valued: 'Hlr',
    long: names(`
      color decorations file-name highlight-line language line-range number paging=never plain
      show-all style tabs terminal-width theme wrap
    `),
  },
  date: {
    flags: 'jRuI',
    valued: 'drv',
    long: names(`
      date iso-8601 reference rfc-3339 rfc-email universal utc
    `),
    operands: operands => operands.every(operand => operand.startsWith('+')),
  },
  env: { flags: '', operands: operands => operands.length === 0 },
  fd: {
    flags: 'aFgHiILpqsu01',
    valued: 'cdeEjoStT',
    long: names(`
      absolute-path and case-sensitive changed-before changed-within color exact-depth exclude
      extension fixed-strings follow full-path glob hidden ignore-case max-depth max-results
      min-depth no-ignore no-ignore-vcs print0 prune quiet regex size type
    `),
  },
  file: {
    flags: 'bhiIkLNnr0',
    valued: 'F',
    long: names(`
      brief dereference extension keep-going mime mime-encoding mime-type no-dereference no-pad
      print0 raw separator
    `),
  },
  // After "-v" bash takes the name of a variable, and runs a command that stands in its index.
  printf: { flags: '' },
  rg: {
    flags: 'abcFhHiIlLnNopPqsSuUvwx0.',
    valued: 'ABCdeEfgjmMrtT',
    long: names(`
      after-context before-context binary case-sensitive color column context count
      count-matches crlf encoding engine file files files-with-matches files-without-match
      fixed-strings follow glob heading hidden iglob ignore-case invert-match json line-number
      line-regexp max-columns max-columns-preview max-count max-depth max-filesize multiline
      multiline-dotall no-column no-config no-filename no-heading no-ignore no-ignore-parent
      no-ignore-vcs no-line-number no-messages null one-file-system only-matching passthru pcre2
      pretty quiet regexp replace smart-case sort sortr stats text threads trim type type-list
      type-not unrestricted vimgrep with-filename word-regexp
    `),
  },
  sort: {
    flags: 'bcCdfghiMmnrRsuVz',
    valued: 'kSt',
    long: names(`
      check debug dictionary-order field-separator general-numeric-sort human-numeric-sort
      ignore-case ignore-leading-blanks ignore-nonprinting key merge month-sort numeric-sort
      random-sort reverse stable unique version-sort zero-terminated
    `),
  },
  tree: {
    // Its options with values do not end a cluster: in "-Lo 2 f" the "o" still names an output file.
    flags: 'aACdDfFghiIJlLnNpPqQrsStuUvxX0123456789',
    long: names(`
      charset dirsfirst du filelimit gitignore ignore-case inodes matchdirs metafirst noreport
      prune si sort timefmt
    `),
  },
  uniq: {
    flags: 'cdDiuz',
    valued: 'fsw',
    long: names(`
      all-repeated count group ignore-case repeated skip-chars skip-fields unique
      zero-terminated
    `),
    // A second one would be the output.
    operands: atMostOne,
  },
  xxd: { flags: 'abCeEipuv', valued: 'cglos', operands: atMostOne },
  yq: {
    flags: 'cCeMnNPr',
    valued: 'Iop',
    long: names(`
      colors compact-output exit-status indent input-format no-colors no-doc null-input
      output-format prettyPrint raw-output
    `),
  },
  'git grep': {
    flags: 'acEFGhHiIlLnopPqrvwWz0123456789',
    valued: 'ABCefm',
    long: names(`
      after-context all-match and basic-regexp before-context break cached color column context
      count exclude-standard extended-regexp files-with-matches files-without-match
      fixed-strings full-name function-context heading ignore-case invert-match line-number
      max-count max-depth name-only no-color no-index no-recursive not null only-matching or
      perl-regexp quiet recurse-submodules recursive show-function text untracked word-regexp
    `),
  },
  /** The other subcommands that read; none of their short options does more. */
  git: {
    flags: '',
    valued: 'aAbBcCdDeEfFgGhHiIkKlLmMnNopPqrRsStTuUvVwWxXyYzZ0123456789',
    long: names(`
      abbrev abbrev-commit abbrev-ref absolute-git-dir ahead-behind all always author
      author-date-order before branch branches cached cc color color-moved color-words column
      committer compact-summary contains date date-order decorate deleted diff-algorithm
      diff-filter dirstat dirty email error-unmatch exact-match exclude exclude-standard
      find-copies find-copies-harder find-renames first-parent follow format full-history
      full-index full-name function-context git-common-dir git-dir graph grep group histogram
      ignore-all-space ignore-blank-lines ignore-space-at-eol ignore-space-change
      ignore-submodules ignored inter-hunk-context is-bare-repository is-inside-git-dir
      is-inside-work-tree left-right line-porcelain local-env-vars long match max-count
      merge-base merges minimal modified name-only name-status no-abbrev no-abbrev-commit
      no-color no-decorate no-ext-diff no-merges no-patch no-prefix no-renames no-textconv not
      numbered numstat oneline others patch patch-with-stat patience pickaxe-all pickaxe-regex
      porcelain pretty quiet raw regexp-ignore-case relative remotes renames reverse root short
      shortstat show-cdup show-current show-email show-prefix show-stash show-toplevel
      simplify-by-decoration since skip source staged stage stat summary symbolic
      symbolic-full-name tags text topo-order unified unmerged until untracked-files verify
      walk-reflogs word-diff word-diff-regex
    `),
  },
}

/** The expressions of `find` that test a file or print its name. */
export const FIND_EXPRESSIONS: ReadonlySet<string> = names(`
  -a -amin -and -anewer -atime -cmin -cnewer -ctime -d -daystart -depth -E -empty -executable -false
  -follow -fstype -group -H -iname -inum -ipath -iregex -L -links -lname -ls -maxdepth -mindepth
  -mmin -mount -mtime -name -newer -newermt -nogroup -not -nouser -o -or -P -path -perm -print
  -print0 -printf -prune -quit -readable -regex -regextype -s -samefile -size -true -type -user
  -wholename -writable -x -xdev
`)
