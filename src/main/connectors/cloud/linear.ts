/*
 * Offers Linear's GraphQL API as a table of named operations, which the adapter class hands to the
 * shared cloud connector together with origin, error prefix and scopes. An operation sets an input
 * schema, builds a query and sends it through one helper that turns reported errors into a
 * ConnectorError. Mutations pass a second gate, since Linear answers them with a success flag of
 * its own. Answers are treated as unknown data and rebuilt field by field, so callers get fixed
 * shapes with null where nothing usable came.
 */
import * as z from 'zod'
import { CONNECTOR_ORIGINS } from '../../../shared/brand.ts'
import { redactString } from '../../log/index.ts'
import { ConnectorError } from '../connector-error.ts'
import { integer, NO_INPUT, PLAIN_ID, text } from '../inputs/fields.ts'
import { refuseMasks } from '../inputs/refuse-masks.ts'
import { read, write } from '../operation-table.ts'
import { type Fields, fieldsOf, filledOrNull, listOf, numberOrNull } from './answer-fields.ts'
import {
  CloudConnector,
  type CloudConnectorOptions,
  type CloudOperation,
  type CloudService,
} from './cloud-connector.ts'
import type { CloudJsonClient } from './cloud-json-client.ts'
import { jsonRequest } from './requests.ts'

/**
 * Shared by the list, the single read and both issue mutations. It has to name whatever
 * issueResult reads: GraphQL returns only the fields that are asked for, so one missing here would
 * reach the caller as null without an error.
 */
const ISSUE_FIELDS =
  'id identifier title description priority createdAt updatedAt url state { id name type } assignee { id name }'

const TITLE = text(1, 500)
const PAGE_SIZE = integer(1, 100).default(50)
/**
 * Spread into the schemas of both create and update, so a change here moves the limits of both.
 * The keys go to Linear unchanged and must therefore keep the names of its input types.
 */
const ISSUE_DETAILS = {
  description: text(0, 100_000).optional(),
  priority: integer(0, 4).optional(),
  stateId: PLAIN_ID.optional(),
}

const OPERATIONS: CloudOperation[] = [
  read('account.get', {
    title: 'Check workspace',
    description: 'Reads the connected Linear user.',
    input: NO_INPUT,
    async run(api) {
      const { viewer } = await graphql(
        api,
        'query OrvoViewer { viewer { id name email displayName url } }',
        {},
      )
      return userResult(viewer)
    },
  }),
  read('teams.list', {
    title: 'List teams',
    description: 'Lists teams visible to the connected Linear account.',
    input: z.strictObject({ first: PAGE_SIZE }),
    async run(api, variables) {
      const query = `query OrvoTeams($first: Int!) {
        teams(first: $first) { nodes { id key name description private } }
      }`
      const { teams } = await graphql(api, query, variables)
      return { teams: listOf(fieldsOf(teams).nodes).map(teamResult) }
    },
  }),
  read('issues.list', {
    title: 'List issues',
    description: 'Lists recent issues for one Linear team.',
    input: z.strictObject({ teamId: PLAIN_ID, first: PAGE_SIZE, after: text(1, 1000).optional() }),
    // Without a cursor, null is sent for $after and the list starts at its first page. For the
    // next page a caller passes the endCursor of the last answer.
    async run(api, { teamId, first, after = null }) {
      const query = `query OrvoTeamIssues($teamId: String!, $first: Int!, $after: String) {
        team(id: $teamId) {
          id name
          issues(first: $first, after: $after) { nodes { ${ISSUE_FIELDS} } pageInfo { hasNextPage endCursor } }
        }
      }`
      const { team } = await graphql(api, query, { teamId, first, after })
      const { nodes, pageInfo } = fieldsOf(fieldsOf(team).issues)
      const { hasNextPage, endCursor } = fieldsOf(pageInfo)
      return {
        team: idAndName(team),
        issues: listOf(nodes).map(issueResult),
        pageInfo: { hasNextPage: hasNextPage === true, endCursor: filledOrNull(endCursor) },
      }
    },
  }),
  read('issues.read', {
    title: 'Read issue',
    description: 'Reads one Linear issue by UUID or identifier.',
    input: z.strictObject({ issueId: PLAIN_ID }),
    async run(api, { issueId }) {
      const query = `query OrvoIssue($id: String!) { issue(id: $id) { ${ISSUE_FIELDS} } }`
      const { issue } = await graphql(api, query, { id: issueId })
      return issueResult(issue)
    },
  }),
  write('issues.create', {
    title: 'Create issue',
    description: 'Creates one visible Linear issue.',
    input: z.strictObject({
      teamId: PLAIN_ID,
      title: TITLE,
      ...ISSUE_DETAILS,
      assigneeId: PLAIN_ID.optional(),
    }),
    async run(api, input) {
      const mutation = `mutation OrvoIssueCreate($input: IssueCreateInput!) {
        issueCreate(input: $input) { success issue { ${ISSUE_FIELDS} } }
      }`
      const { issueCreate } = await graphql(api, mutation, { input })
      return issueResult(succeeded(issueCreate, 'create the issue').issue)
    },
  }),
  write('issues.update', {
    title: 'Update issue',
    description: 'Updates issue fields.',
    allowTaskGrant: true,
    input: z
      .strictObject({
        issueId: PLAIN_ID,
        title: TITLE.optional(),
        ...ISSUE_DETAILS,
        assigneeId: PLAIN_ID.nullish(),
      })
      .refine(fields => Object.keys(fields).length > 1, 'At least one issue field must be updated.'),
    check: ({ title = '', description = '' }) => refuseMasks(title + description),
    // The id is split off because the mutation takes it as its own variable. The rest holds just
    // the fields that were given: an omitted assigneeId is absent, while null is sent as null. The
    // schema's count of more than 1 includes issueId, so { issueId } alone is refused and {
    // issueId, title } passes.
    async run(api, { issueId, ...input }) {
      const mutation = `mutation OrvoIssueUpdate($id: String!, $input: IssueUpdateInput!) {
        issueUpdate(id: $id, input: $input) { success issue { ${ISSUE_FIELDS} } }
      }`
      const { issueUpdate } = await graphql(api, mutation, { id: issueId, input })
      return issueResult(succeeded(issueUpdate, 'update the issue').issue)
    },
  }),
  write('comments.create', {
    title: 'Post comment',
    description: 'Posts one comment.',
    input: z.strictObject({ issueId: PLAIN_ID, body: text(1, 100_000) }),
    async run(api, input) {
      const mutation = `mutation OrvoCommentCreate($input: CommentCreateInput!) {
        commentCreate(input: $input) { success comment { id body createdAt url user { id name } } }
      }`
      const { commentCreate } = await graphql(api, mutation, { input })
      return commentResult(succeeded(commentCreate, 'create the comment').comment)
    },
  }),
]

const LINEAR: CloudService = {
  id: 'linear',
  api: { apiBase: CONNECTOR_ORIGINS.linear, errorPrefix: 'LINEAR' },
  scopes: ['read', 'write'],
  genericAccountLabel: 'Linear workspace',
  operations: OPERATIONS,
}

export class LinearConnectorAdapter extends CloudConnector {
  constructor(options: CloudConnectorOptions) {
    super(LINEAR, options)
  }
}

/** The data of the answer. GraphQL reports most failures inside a successful one. */
async function graphql(api: CloudJsonClient, query: string, variables: object): Promise<Fields> {
  // Inputs go in the variables and are not pasted into the query text, so quotes or braces in a
  // title cannot change the query.
  const { data, errors } = fieldsOf(await api.request('/graphql', jsonRequest('POST', { query, variables })))
  // The first error decides. An answer that carries both data and errors counts as failed, and its
  // data is dropped.
  const [error] = listOf(errors).map(fieldsOf)
  if (!error) return fieldsOf(data)
  // The test looks for the letters anywhere in the code and ignores case: AUTHENTICATION_ERROR
  // gives LINEAR_AUTH_FAILED, RATELIMITED gives LINEAR_GRAPHQL_FAILED. An error without a code
  // falls in the second group.
  const isAboutAuth = /auth/i.test(filledOrNull(fieldsOf(error.extensions).code) ?? '')
  // Linear's own words may quote what was sent, and the message of a ConnectorError is passed on
  // as it is, so they are masked here.
  const message = redactString(filledOrNull(error.message) ?? 'GraphQL request failed.')
  const code = isAboutAuth ? 'LINEAR_AUTH_FAILED' : 'LINEAR_GRAPHQL_FAILED'
  throw new ConnectorError(code, `Linear request failed: ${message}`)
}

/**
 * Gives back the payload of a mutation once its success flag is exactly true. The second argument
 * completes the sentence: 'create the issue' becomes "Linear did not create the issue."
 */
function succeeded(answer: unknown, what: string): Fields {
  const outcome = fieldsOf(answer)
  if (outcome.success !== true) throw new ConnectorError('LINEAR_WRITE_FAILED', `Linear did not ${what}.`)
  return outcome
}

function idAndName(answer: unknown) {
  const { id, name } = fieldsOf(answer)
  return { id: filledOrNull(id), name: filledOrNull(name) }
}

/**
 * Serves both the account check and the author of a comment. The comment mutation asks only for id
 * and name, so there name stands in for the display name, and email and url are null.
 */
function userResult(answer: unknown) {
  const user = fieldsOf(answer)
  return {
    id: filledOrNull(user.id),
    name: filledOrNull(user.displayName) ?? filledOrNull(user.name),
    email: filledOrNull(user.email),
    url: filledOrNull(user.url),
  }
}

function teamResult(answer: unknown) {
  const team = fieldsOf(answer)
  return {
    id: filledOrNull(team.id),
    key: filledOrNull(team.key),
    name: filledOrNull(team.name),
    description: filledOrNull(team.description),
    private: team.private === true,
    // Linear's teams have no address, and a query that asks for one fails.
    url: null,
  }
}

/**
 * An issue whose assignee has no id gives a null assignee rather than an object of nulls. The
 * state is not folded in this way and stays an object even when its members are null.
 */
function issueResult(answer: unknown) {
  const issue = fieldsOf(answer)
  const assignee = idAndName(issue.assignee)
  return {
    id: filledOrNull(issue.id),
    identifier: filledOrNull(issue.identifier),
    title: filledOrNull(issue.title),
    description: filledOrNull(issue.description),
    priority: numberOrNull(issue.priority),
    state: { ...idAndName(issue.state), type: filledOrNull(fieldsOf(issue.state).type) },
    assignee: assignee.id ? assignee : null,
    createdAt: filledOrNull(issue.createdAt),
    updatedAt: filledOrNull(issue.updatedAt),
    url: filledOrNull(issue.url),
  }
}

function commentResult(answer: unknown) {
  const comment = fieldsOf(answer)
  return {
    id: filledOrNull(comment.id),
    body: filledOrNull(comment.body),
    createdAt: filledOrNull(comment.createdAt),
    url: filledOrNull(comment.url),
    user: userResult(comment.user),
  }
}
