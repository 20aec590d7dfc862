/*
 * Serves the Azure DevOps REST calls for pull requests, threads, refs and pushes on top of one
 * hosted repository, which holds the state. `authorize` checks token and API version, and the
 * routes translate between Azure's JSON and that repository. Completing a pull request takes two
 * requests: the PATCH only notes the merge options, and the next GET of that pull request carries
 * them out. The returned object shares `tokens` and `hosted` with the routes, so a test can change
 * either while the server runs.
 */
import { createHostedRepository, type HostedComment, type HostedPullRequest, TIME } from './hosted-repository'
import { Reply, startStandIn } from './stand-in'

const REPO = '/acme/Web%20Shop/_apis/git/repositories/shop'
const PR = `${REPO}/pullrequests/:id`
const ADA = { id: '7a1b2c3d-0000-4000-8000-000000000001', displayName: 'ada' }
const STATUSES = { open: 'active', merged: 'completed', closed: 'abandoned' }
const SIGN_IN_PAGE = '<!DOCTYPE html><html><head><title>Azure DevOps Services | Sign In</title></head></html>'
const refusal = (status: number, message: string) => new Reply(status, { message })
const branchOf = (ref: string) => ref.replace('refs/heads/', '')

/**
 * Azure DevOps with the repository "shop" in the project "Web Shop" of the organisation acme; replace `azureDevOps` by
 * `url`. Tokens that begin with "oauth" are accepted as Bearer, others as Basic.
 */
export async function startAzureDevOps() {
  const tokens = new Set(['azure-secret'])
  // Basic puts the token in the password place with an empty user name, so "azure-secret" is sent
  // as the Base64 form of ":azure-secret".
  const headerOf = (token: string) => (token.startsWith('oauth') ? `Bearer ${token}` : `Basic ${btoa(`:${token}`)}`)
  const standIn = await startStandIn({
    contracts: ['azure'],
    tolerate: [
      /connectionData: no such operation/,
      /\/items: unknown query version(Type)?$/,
      // The contract lists status 200 only.
      /: status (201|400|404) is not listed/,
    ],
    // Lists arrive wrapped as `{ value: [...] }`; the part inside is taken, and a body without
    // `value` is taken whole.
    documentedPart: (body) => (body as { value?: unknown } | undefined)?.value ?? body,
    authorize({ path, query, headers }) {
      // A wrong or missing token gets a sign-in page with status 203, not a 401, so a client that
      // looks only for error statuses would take it for success. The set is read at every request,
      // so a token removed during a test stops working at once.
      if (![...tokens].map(headerOf).includes(headers.authorization ?? '')) return new Reply(203, SIGN_IN_PAGE)
      const version = path.endsWith('connectionData') ? '7.1-preview.1' : '7.1'
      if (query.get('api-version') !== version) return refusal(400, 'The requested version is not available')
    },
  })
  const { url } = standIn
  const hosted = createHostedRepository()
  /** Completions that were accepted. Each happens when its pull request is read next. */
  const completions = new Map<HostedPullRequest, Parameters<typeof hosted.merge>[1]>()

  // The list cuts descriptions to 400 characters, while `prJson` puts the full text back: a body
  // of 450 characters is complete only when its pull request is read alone. An empty one becomes
  // undefined, which JSON leaves out.
  const listJson = (pr: HostedPullRequest) => ({
    ...{ pullRequestId: pr.number, title: pr.title, description: pr.body.slice(0, 400) || undefined, createdBy: ADA },
    ...{ sourceRefName: `refs/heads/${pr.head}`, targetRefName: `refs/heads/${pr.base}`, isDraft: pr.draft },
    forkSource: pr.fork ? { name: `refs/heads/${pr.head}`, repository: { name: pr.fork } } : undefined,
    ...{ status: STATUSES[pr.state], url: `${url}${REPO}/pullRequests/${pr.number}` },
  })
  const prJson = (pr: HostedPullRequest) => ({
    ...listJson(pr),
    description: pr.body || undefined,
    lastMergeSourceCommit: { commitId: hosted.commitOf(pr) },
  })
  /** A comment with an empty body counts as deleted. */
  const threadJson = ({ id, body, place }: HostedComment) => ({
    id,
    comments: [{ id: 1, content: body || undefined, author: ADA, publishedDate: TIME, lastUpdatedDate: TIME }],
    threadContext: place && { filePath: place.path, rightFileStart: { line: place.startLine, offset: 1 } },
  })

  standIn.addRoutes({
    'GET /acme/_apis/connectionData': () => ({ authenticatedUser: { id: ADA.id, providerDisplayName: 'ada' } }),
    [`GET ${REPO}/pullrequests`]({ query }) {
      const [status, base] = [query.get('searchCriteria.status') ?? 'active', query.get('searchCriteria.targetRefName')]
      const found = hosted.pulls
        .map(listJson)
        .filter((pr) => ['all', pr.status].includes(status) && (!base || pr.targetRefName === base))
      // Without `$skip`, `Number(null)` gives 0, the first page. `$skip=100&$top=100` gives the
      // entries 100 to 199. `reverse` works on the filtered copy, so the order of `hosted.pulls`
      // stays as it is.
      const start = Number(query.get('$skip'))
      return { value: found.reverse().slice(start, start + Number(query.get('$top') ?? 101)) }
    },
    [`POST ${REPO}/pullrequests`]({ json: { title, description: body, isDraft: draft, ...json } }) {
      const [head, base] = [branchOf(json.sourceRefName), branchOf(json.targetRefName)]
      if (!hosted.headOf(head) || !hosted.headOf(base)) return refusal(400, 'TF401398: The branch does not exist')
      return new Reply(201, prJson(hosted.open({ title, body, head, base, draft })))
    },
    [`GET ${PR}`]({ params }) {
      const pr = hosted.find(params.id)
      const completion = completions.get(pr)
      // A completion that cannot be merged yet stays noted, so a later read tries again. The
      // answer is built after the merge and therefore shows its outcome.
      if (completion && hosted.canMerge(pr)) hosted.merge(pr, completion)
      return prJson(pr)
    },
    [`PATCH ${PR}`]({ params, json: { status, isDraft, targetRefName, ...completion } }) {
      const pr = hosted.find(params.id)
      // With `??`, an explicit false ends the draft state, while a request without `isDraft`
      // leaves it alone.
      pr.draft = isDraft ?? pr.draft
      pr.base = targetRefName ? branchOf(targetRefName) : pr.base
      if (status === 'completed') {
        // The client must name the commit it has seen. If the branch has moved since, the answer
        // is 409 and no completion is noted.
        if (completion.lastMergeSourceCommit?.commitId !== hosted.commitOf(pr))
          return refusal(409, 'TF401192: The source moved')
        const { mergeStrategy, deleteSourceBranch } = completion.completionOptions
        completions.set(pr, { isSquash: mergeStrategy === 2, deletesBranch: deleteSourceBranch })
      }
      return prJson(pr)
    },
    [`GET ${PR}/iterations`]: () => ({ value: [{ id: 1 }, { id: 2 }] }),
    // Only iteration 2, the last one listed above, has a route for its changes.
    [`GET ${PR}/iterations/2/changes`]({ params, query }) {
      // One entry to a page, so that two files need paging.
      const [all, start] = [hosted.changesOf(hosted.find(params.id)), Number(query.get('$skip'))]
      const changeEntries = all
        .slice(start, start + 1)
        .map(({ path, isNew }) => ({ changeType: isNew ? 'add' : 'edit', item: { path: `/${path}` } }))
      // `nextSkip` 0 marks the end. With two files, skip 0 answers `nextSkip` 1, and skip 1
      // answers 0.
      return { changeEntries, nextSkip: start + 1 < all.length ? start + 1 : 0 }
    },
    [`PUT ${PR}/reviewers/${ADA.id}`]({ params, json: { vote } }) {
      // Any vote other than 10 takes an earlier approval back.
      hosted.find(params.id).isApproved = vote === 10
      return { ...ADA, vote }
    },
    [`GET ${PR}/threads`]: ({ params }) => ({ value: hosted.commentsOf(params.id).map(threadJson) }),
    [`POST ${PR}/threads`]({ params, json: { comments, threadContext: at } }) {
      const place = at && { path: at.filePath, line: at.rightFileEnd.line, startLine: at.rightFileStart.line }
      return threadJson(hosted.addComment(params.id, comments[0].content, place))
    },

    [`GET ${REPO}/refs`]({ query }) {
      const refs = hosted.git('show-ref').split('\n')
      // A line of `show-ref` is a hash of 40 characters, a space and the ref's name, which
      // therefore begins at 41.
      const value = refs.map((line) => ({ objectId: line.slice(0, 40), name: line.slice(41) }))
      return { value: value.filter(({ name }) => name.startsWith(`refs/${query.get('filter')}`)) }
    },
    [`POST ${REPO}/refs`]({ json: [{ name, oldObjectId }] }) {
      // Deletes only if the caller knows the branch's current commit, and never main. A rejection
      // is told by `success: false` inside the answer, not by an error status.
      const success = name !== 'refs/heads/main' && hosted.headOf(branchOf(name)) === oldObjectId
      if (success) hosted.deleteBranch(branchOf(name))
      return { value: [{ name, success, updateStatus: success ? 'succeeded' : 'rejectedByPolicy' }] }
    },
    [`GET ${REPO}/items`]: ({ query }) =>
      hosted.hasFile(`${query.get('version')}`, `${query.get('path')}`.slice(1))
        ? 'The content'
        : refusal(404, 'TF401174: The item could not be found'),
    [`POST ${REPO}/pushes`]({ json: { refUpdates, commits } }) {
      const [[{ name, oldObjectId }], [{ comment, changes, parents }]] = [refUpdates, commits]
      const head = hosted.headOf(branchOf(name))
      // Forty zeros stand for a branch that does not exist yet. A push with them to an existing
      // branch, or with an outdated commit, gets 409.
      if (oldObjectId !== (head ?? '0'.repeat(40))) return refusal(409, 'TF401028: The reference has been updated')
      // `parents` counts only for a new branch; an existing one is continued from its head.
      const parent = head ?? parents?.[0]
      const files = []
      for (const { changeType, item, newContent } of changes) {
        const path = item.path.slice(1)
        // "edit" needs the file to exist in the parent, and "add" needs it to be absent. The
        // commit comes after the loop, so one refused change leaves the repository untouched.
        if (hosted.hasFile(parent, path) !== (changeType === 'edit'))
          return refusal(400, `Cannot ${changeType} ${path}`)
        files.push({ path, content: newContent.content })
      }
      return new Reply(201, { commits: [{ commitId: hosted.commit(branchOf(name), parent, files, comment) }] })
    },
  })

  return {
    ...standIn,
    ...{ tokens, hosted, remoteUrl: `${url}/acme/Web%20Shop/_git/shop` },
    credential: { token: 'azure-secret' },
    params: { provider: 'azure-devops', scm_organization: 'acme', scm_project: 'Web Shop', repo: 'shop' } as const,
  }
}
