/*
 * Describes GitHub as a table of operations and hands that table to CloudConnector. Each run
 * places owner and repo in the request path, sends the remaining input as a query or JSON body,
 * and passes the untyped answer through one of the result functions below. Those functions copy a
 * fixed set of fields, so the rest of GitHub's large answers goes no further. Nothing is kept
 * between calls.
 */
import * as z from 'zod'
import { BRAND, CONNECTOR_ORIGINS } from '../../../shared/brand.ts'
import { ConnectorError } from '../connector-error.ts'
import { integer, NO_INPUT, pathSegment, text } from '../inputs/fields.ts'
import { read, write } from '../operation-table.ts'
import { fieldsOf, listOf, numberOrNull, stringOrNull, stringsOf } from './answer-fields.ts'
import {
  CloudConnector,
  type CloudConnectorOptions,
  type CloudOperation,
  type CloudService,
} from './cloud-connector.ts'
import { jsonRequest, withQuery } from './requests.ts'

const GITHUB_API_VERSION = '2026-03-10'

/**
 * These names are put into request paths without encoding. The pattern leaves no room for "/",
 * "?", "#" or "%", which would change the path: "my.repo-1" passes, "a/b" does not.
 */
const NAME = pathSegment(text(1, 100).regex(/^[\w.-]+$/))
const REPOSITORY = { owner: NAME, repo: NAME }
const POST = { title: text(1, 256), body: text(0, 65_536).optional() }
/**
 * The two ranges leave out U+0000 to U+001F and U+007F. Slashes may stay, as in "feature/login",
 * because a reference travels in the JSON body and not in the path.
 */
const GIT_REFERENCE = text(1, 255).regex(/^[ -~\x80-\uffff]+$/, 'Git reference contains a control character.')

const OPERATIONS: CloudOperation[] = [
  read('account.get', {
    title: 'Check account',
    description: 'Validates the configured token and reads the connected GitHub account.',
    input: NO_INPUT,
    run: async api => accountResult(await api.request('user')),
  }),
  read('repo.get', {
    title: 'Read repository',
    description: 'Reads basic metadata for one GitHub repository.',
    input: z.strictObject(REPOSITORY),
    run: async (api, { owner, repo }) => repositoryResult(await api.request(`repos/${owner}/${repo}`)),
  }),
  read('issues.list', {
    title: 'List issues',
    description:
      'Lists issues and pull requests in one GitHub repository, 30 of them unless "perPage" asks for up to 100.',
    input: z.strictObject({
      ...REPOSITORY,
      state: z.enum(['open', 'closed', 'all']).default('open'),
      perPage: integer(1, 100).default(30),
      page: integer(1, 1000).default(1),
    }),
    // Paging is by number: perPage 30 with page 3 asks for the items 61 to 90.
    async run(api, { owner, repo, state, perPage, page }) {
      const issues = await api.request(
        withQuery(`repos/${owner}/${repo}/issues`, { state, per_page: perPage, page }),
      )
      // An answer that is not an array fails loudly. Turned into an empty list, it would look like
      // a repository without issues.
      if (Array.isArray(issues)) return issues.map(issueResult)
      throw new ConnectorError('GITHUB_BAD_RESPONSE', 'GitHub returned an invalid issue list.')
    },
  }),
  write('issues.create', {
    title: 'Create issue',
    description: 'Creates one GitHub issue.',
    input: z.strictObject({ ...REPOSITORY, ...POST, labels: z.array(text(1, 100)).max(20).optional() }),
    // The rest pattern splits the input: owner and repo go into the path, while title, body and
    // labels are posted. The input object is strict, so no other key can slip into the body.
    run: async (api, { owner, repo, ...issue }) =>
      issueResult(await api.request(`repos/${owner}/${repo}/issues`, jsonRequest('POST', issue))),
  }),
  write('pulls.createDraft', {
    title: 'Create draft pull request',
    description: 'Creates a draft GitHub pull request.',
    input: z.strictObject({ ...REPOSITORY, ...POST, head: GIT_REFERENCE, base: GIT_REFERENCE }),
    async run(api, { owner, repo, ...pull }) {
      // draft comes after the spread, so it would win over a key of the same name.
      const request = jsonRequest('POST', { ...pull, draft: true })
      return pullRequestResult(await api.request(`repos/${owner}/${repo}/pulls`, request))
    },
  }),
]

const GITHUB: CloudService = {
  id: 'github',
  api: {
    apiBase: CONNECTOR_ORIGINS.github,
    errorPrefix: 'GITHUB',
    headers: {
      Accept: 'application/vnd.github+json',
      'Content-Type': 'application/json',
      'User-Agent': `${BRAND.name}-Desktop`,
      'X-GitHub-Api-Version': GITHUB_API_VERSION,
    },
    // A page of issues comes with their bodies, which we drop. This only ends an answer that never would.
    maxResponseBytes: 32 * 1024 * 1024,
    invalidBaseCode: 'INVALID_GITHUB_API',
    emptyTokenReason: 'The configured token is empty.',
  },
  scopes: [],
  genericAccountLabel: 'GitHub account',
  notConnectedReason: 'A GitHub token has not been configured.',
  operations: OPERATIONS,
}

export class GitHubConnectorAdapter extends CloudConnector {
  constructor(options: CloudConnectorOptions) {
    super(GITHUB, options)
  }

  protected override describeUnknown(operation: string): string {
    return `Unknown GitHub operation "${operation}".`
  }
}

function accountResult(answer: unknown) {
  const account = fieldsOf(answer)
  return {
    id: numberOrNull(account.id),
    login: stringOrNull(account.login),
    name: stringOrNull(account.name),
    htmlUrl: stringOrNull(account.html_url),
  }
}

/**
 * private is true just for a literal true, so an answer without that field reads as false and not
 * as null.
 */
function repositoryResult(answer: unknown) {
  const repository = fieldsOf(answer)
  return {
    id: numberOrNull(repository.id),
    name: stringOrNull(repository.name),
    fullName: stringOrNull(repository.full_name),
    description: stringOrNull(repository.description),
    private: repository.private === true,
    defaultBranch: stringOrNull(repository.default_branch),
    htmlUrl: stringOrNull(repository.html_url),
    updatedAt: stringOrNull(repository.updated_at),
  }
}

/**
 * Serves both the list and a newly created issue. A label may be an object or a bare text: {name:
 * "bug"} gives "bug" through its name, and the text itself is the fallback. GitHub lists pull
 * requests among the issues and marks them with a pull_request field, so the presence of that
 * field decides isPullRequest.
 */
function issueResult(answer: unknown) {
  const issue = fieldsOf(answer)
  return {
    id: numberOrNull(issue.id),
    number: numberOrNull(issue.number),
    title: stringOrNull(issue.title),
    state: stringOrNull(issue.state),
    htmlUrl: stringOrNull(issue.html_url),
    author: stringOrNull(fieldsOf(issue.user).login),
    labels: stringsOf(listOf(issue.labels).map(label => fieldsOf(label).name ?? label)),
    isPullRequest: issue.pull_request !== undefined,
    updatedAt: stringOrNull(issue.updated_at),
  }
}

/**
 * head and base are objects in the answer, of which just the branch name is kept: {ref: "fix"}
 * becomes "fix".
 */
function pullRequestResult(answer: unknown) {
  const pull = fieldsOf(answer)
  return {
    id: numberOrNull(pull.id),
    number: numberOrNull(pull.number),
    title: stringOrNull(pull.title),
    state: stringOrNull(pull.state),
    draft: pull.draft === true,
    htmlUrl: stringOrNull(pull.html_url),
    author: stringOrNull(fieldsOf(pull.user).login),
    head: stringOrNull(fieldsOf(pull.head).ref),
    base: stringOrNull(fieldsOf(pull.base).ref),
    updatedAt: stringOrNull(pull.updated_at),
  }
}
