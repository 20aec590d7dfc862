/*
 * Serves the Bitbucket Cloud calls for pull requests, comments, branches and commits on top of one
 * hosted repository, which holds the state. The routes turn its pull requests and comments into
 * Bitbucket's JSON, and longer lists go through `pageOf`, which links each page to the next. A
 * merge is done at once unless it is a squash, which is answered with the address of a task that
 * the client has to poll. `tokens` and `hosted` are returned as well, so a test can change them
 * between requests.
 */
import { createHostedRepository, type HostedComment, type HostedPullRequest, TIME } from './hosted-repository'
import { Reply, type StandInRequest, startStandIn } from './stand-in'

const REPO = '/repositories/acme/shop'
const PR = `${REPO}/pullrequests/:id`
const ADA = { nickname: 'ada', display_name: 'Ada' }
const STATES = { open: 'OPEN', merged: 'MERGED', closed: 'DECLINED' }
const refusal = (status: number, message: string) => new Reply(status, { type: 'error', error: { message } })

/** Bitbucket Cloud with the repository acme/shop; replace `bitbucketApi` by `url`. Squash merges are slow here. */
export async function startBitbucket() {
  const tokens = new Set(['bitbucket-secret'])
  const standIn = await startStandIn({
    contracts: ['bitbucket'],
    prefix: /^\/2\.0/,
    tolerate: [/\/merge: status 400 is not listed/],
    authorize: ({ headers }) =>
      tokens.has(headers.authorization?.replace('Bearer ', '') ?? '') ? undefined : refusal(401, 'Token is invalid'),
  })
  const { url } = standIn
  const hosted = createHostedRepository()
  /** Merges that were answered with 202. Each happens when its task is read, and shows the next time. */
  const slowMerges = new Map<HostedPullRequest, Parameters<typeof hosted.merge>[1]>()
  const linksOf = (path: string) => ({ html: { href: `${url}/acme/shop/pull-requests/${path}` } })

  const listJson = (pr: HostedPullRequest) => ({
    ...{ id: pr.number, title: pr.title, description: pr.body, state: STATES[pr.state], draft: pr.draft, author: ADA },
    source: { branch: { name: pr.head }, repository: { full_name: pr.fork ?? 'acme/shop' } },
    destination: { branch: { name: pr.base }, repository: { full_name: 'acme/shop' } },
    links: linksOf(`${pr.number}`),
  })
  // Adds the source commit, which the list leaves out. The inner spread keeps the branch and
  // repository, which a plain new `source` would drop.
  const prJson = (pr: HostedPullRequest) => ({
    ...listJson(pr),
    source: { ...listJson(pr).source, commit: { hash: hosted.commitOf(pr) } },
  })
  // `to` is the last line of the commented range, and `start_to` is null when no first line was
  // given.
  const commentJson = ({ id, number, body, place }: HostedComment) => ({
    ...{ id, content: { raw: body }, user: ADA, created_on: TIME, updated_on: TIME, links: linksOf(`${number}#${id}`) },
    inline: place && { path: place.path, from: null, to: place.line, start_to: place.startLine ?? null },
  })

  // Pages count from 1. Of 25 entries at size 10, page 2 gives the entries 10 to 19 and a `next`,
  // as 20 < 25; page 3 gives the last five and none. `next` keeps the request's other parameters,
  // so a filter holds on every page.
  function pageOf(entries: object[], request: StandInRequest, defaultSize = 10) {
    const query = new URLSearchParams(request.query)
    const [size, page] = [Number(query.get('pagelen') ?? defaultSize), Number(query.get('page') ?? 1)]
    query.set('page', `${page + 1}`)
    const next = page * size < entries.length ? `${url}/2.0${request.path}?${query}` : undefined
    return { values: entries.slice((page - 1) * size, page * size), next }
  }

  /** Understands `field = "value"` terms, where those of one field are alternatives. */
  function matches(pr: HostedPullRequest, q: string): boolean {
    // The second group includes the quotes, so `JSON.parse` can undo the escapes: `state = "OPEN"`
    // gives the field `state` and the value OPEN.
    const terms = [...q.matchAll(/([\w.]+) = ("(?:[^"\\]|\\.)*")/g)]
    return Object.entries({ state: STATES[pr.state], 'destination.branch.name': pr.base }).every(([field, value]) => {
      const wanted = terms.filter((term) => term[1] === field).map((term) => JSON.parse(`${term[2]}`))
      // A field without terms does not restrict, so an empty `q` matches every pull request. Terms
      // on fields other than these two are ignored.
      return wanted.length === 0 || wanted.includes(value)
    })
  }

  standIn.addRoutes({
    'GET /user': () => ({ ...ADA, username: 'ada' }),
    [`GET ${REPO}/pullrequests`](request) {
      const { query } = request
      // `state` may be repeated to ask for several; without it only open pull requests are listed.
      // `q` narrows the result further.
      const states = query.has('state') ? query.getAll('state') : ['OPEN']
      const found = hosted.pulls.filter((pr) => states.includes(STATES[pr.state]) && matches(pr, query.get('q') ?? ''))
      return pageOf(found.reverse().map(listJson), request)
    },
    [`POST ${REPO}/pullrequests`]({ json: { title, description: body, draft, source, destination } }) {
      const [head, base] = [source.branch.name, destination.branch.name]
      if (!hosted.headOf(head) || !hosted.headOf(base)) return refusal(400, 'branch not found')
      return new Reply(201, prJson(hosted.open({ title, body, head, base, draft })))
    },
    [`GET ${PR}`]: ({ params }) => prJson(hosted.find(params.id)),
    // Replaces rather than patches: a request without a description empties the body, and one
    // without a title is refused. Only the target branch is kept when left out.
    [`PUT ${PR}`]({ params, json: { title, description: body = '', draft, destination } }) {
      if (!title) return refusal(400, 'title is required')
      const pr = hosted.find(params.id)
      return prJson(Object.assign(pr, { title, body, draft, base: destination?.branch.name ?? pr.base }))
    },
    [`GET ${PR}/comments`]: (request) => pageOf(hosted.commentsOf(request.params.id).map(commentJson), request),
    // The diff and the diffstat.
    [`GET ${PR}/:view`]: ({ params }) =>
      new Reply(302, undefined, { Location: `${url}/2.0${REPO}/${params.view}/pr-${params.id}` }),
    [`GET ${REPO}/diff/pr-:id`]: ({ params }) => hosted.diffOf(hosted.find(params.id)),
    [`GET ${REPO}/diffstat/pr-:id`](request) {
      const files = hosted.changesOf(hosted.find(request.params.id)).map(({ path }) => ({ new: { path } }))
      // One file to a page by default, so that two files already need paging.
      return pageOf(files, request, 1)
    },
    [`POST ${PR}/approve`]({ params }) {
      hosted.find(params.id).isApproved = true
      return { approved: true }
    },
    [`POST ${PR}/comments`]({ params, json: { content, inline } }) {
      const place = inline && { path: inline.path, line: inline.to, startLine: inline.start_to }
      return new Reply(201, commentJson(hosted.addComment(params.id, content.raw, place)))
    },
    [`POST ${PR}/merge`]({ params, json, url: address }) {
      const pr = hosted.find(params.id)
      if (!hosted.canMerge(pr)) return refusal(400, "You can't merge until you resolve all merge conflicts.")
      const options = { isSquash: json.merge_strategy === 'squash', deletesBranch: json.close_source_branch }
      if (options.isSquash) {
        slowMerges.set(pr, options)
        // Extends the address of this very request, which leads to the task route below.
        return new Reply(202, undefined, { Location: `${url}${address}/task-status/1` })
      }
      hosted.merge(pr, options)
      return prJson(pr)
    },
    [`GET ${PR}/merge/task-status/1`]({ params }) {
      const pr = hosted.find(params.id)
      // Looking at the state before merging is what makes the task slow: the first read finds it
      // unmerged, merges and still says PENDING, and the next one reports SUCCESS.
      if (pr.state === 'merged') return { task_status: 'SUCCESS', merge_result: prJson(pr) }
      hosted.merge(pr, slowMerges.get(pr) ?? {})
      return { task_status: 'PENDING' }
    },

    [`GET ${REPO}/refs/branches/:name`]: ({ params: { name = '' } }) =>
      hosted.headOf(name) ? { name, target: { hash: hosted.headOf(name) } } : refusal(404, 'Not found'),
    [`DELETE ${REPO}/refs/branches/:name`]({ params: { name = '' } }) {
      if (!hosted.headOf(name)) return refusal(404, 'Not found')
      hosted.deleteBranch(name)
      return new Reply(204)
    },
    async [`POST ${REPO}/src`]({ bytes, headers }) {
      const type = { 'Content-Type': `${headers['content-type']}` }
      // `Response` does the multipart parsing. It needs the original content type, as that holds
      // the boundary between the parts.
      const form = await new Response(new Uint8Array(bytes), { headers: type }).formData()
      const branch = `${form.get('branch')}`
      // Without `parents` the commit goes on top of the branch. If that does not exist either, the
      // text is "undefined", which the pattern below refuses with 400.
      const parent = `${form.get('parents') ?? hosted.headOf(branch)}`
      if (!/^[\da-f]{40}$/.test(parent)) return refusal(400, 'parents must be a commit hash')
      const files = []
      // Each file part is named by its path; the text parts, such as `branch` and `message`, are
      // skipped.
      for (const [path, file] of form) if (typeof file !== 'string') files.push({ path, content: await file.text() })
      hosted.commit(branch, parent, files, `${form.get('message')}`)
      return new Reply(201)
    },
  })

  return {
    ...standIn,
    ...{ tokens, hosted, remoteUrl: 'git@bitbucket.org:acme/shop.git' },
    credential: { token: 'bitbucket-secret' },
    params: { provider: 'bitbucket-cloud', scm_workspace: 'acme', scm_repo_slug: 'shop' } as const,
  }
}
