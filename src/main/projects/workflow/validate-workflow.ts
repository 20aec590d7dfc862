import type {
  CommandDefinition,
  JiraConfig,
  RoleQueue,
  ScmConfig,
  WorkflowSchema,
} from '@shared/schema/havrindel/v2/workflow_pb'

const ROLES = ['worker', 'reviewer', 'planner', 'admin', 'human-review', 'in_progress']
const PARAMETER_TYPES = ['string', 'integer']

/** Error messages. A check that passed gives `false`. */
type Findings = (string | false)[]

/** Every mistake in a workflow, each in a sentence for the person or the agent who wrote it. */
export function validateWorkflow(workflow: WorkflowSchema): string[] {
  const { version, project, tracker, scm, statuses, queue, commands } = workflow
  const defined = new Set(statuses.map(({ id }) => id).filter(Boolean))
  // Without any status, that alone is the mistake.
  const isUnknown = (status: string) => defined.size > 0 && !defined.has(status)

  const findings: Findings = [
    !version && 'Missing required field: version',
    !project?.name && 'Missing required field: project.name',
    !tracker?.provider && 'Missing required field: tracker.provider',
    statuses.length === 0 && 'At least one status must be defined',
    Object.keys(commands).length === 0 && 'At least one command must be defined',
    ...statuses.map(({ id }, index) => {
      if (!id) return 'Status definition has an empty id'
      return statuses.findIndex((status) => status.id === id) < index && `Duplicate status id: "${id}"`
    }),
    Object.keys(queue).length === 0 && 'Queue must contain at least one role',
    ...Object.entries(queue).flatMap(([role, roleQueue]) => checkQueue(role, roleQueue, isUnknown)),
    ...Object.keys(tracker?.statusOptions ?? {}).map(
      (key) => !defined.has(key) && `tracker.status_options key "${key}" does not reference a defined status`,
    ),
    ...(tracker?.provider === 'jira' ? checkJira(tracker.jira) : []),
    ...(scm ? checkSourceControl(scm) : []),
    ...Object.entries(commands).flatMap(([key, command]) => checkCommand(key, command, isUnknown)),
  ]
  return findings.filter((finding) => finding !== false)
}

function checkQueue(role: string, { entries }: RoleQueue, isUnknown: (status: string) => boolean): Findings {
  const name = `Queue role "${role}"`
  return [
    !ROLES.includes(role) && `${name} is not a valid role. Valid roles: ${ROLES.join(', ')}`,
    entries.length === 0 && `${name} has no entries`,
    ...entries.flatMap(({ status }, index) => {
      const entry = `${name} entry[${index}]:`
      if (!status) return `${entry} status must not be empty`
      return [
        isUnknown(status) && `${entry} status "${status}" does not reference a defined status`,
        entries.findIndex((other) => other.status === status) < index &&
          `${entry} duplicate status "${status}" within this role's queue`,
      ]
    }),
  ]
}

function checkJira(jira: JiraConfig | undefined): Findings {
  if (!jira) return ['Jira provider requires tracker.jira configuration']
  return [
    !jira.site && 'tracker.jira.site is required (e.g., "example.atlassian.net")',
    !jira.projectKey && 'tracker.jira.project_key is required (e.g., "PROJ")',
  ]
}

function checkSourceControl({ provider, gitlab, bitbucketCloud, azureDevops }: ScmConfig): Findings {
  switch (provider) {
    case '':
      return ['scm.provider is required when scm section is present']
    case 'github':
      return []
    case 'gitlab':
      if (!gitlab) return ['GitLab SCM provider requires scm.gitlab configuration']
      return [!gitlab.projectPath && 'scm.gitlab.project_path is required (e.g., "myorg/myrepo")']
    case 'bitbucket_cloud':
      if (!bitbucketCloud) return ['Bitbucket Cloud SCM provider requires scm.bitbucket_cloud configuration']
      return [
        !bitbucketCloud.workspace && 'scm.bitbucket_cloud.workspace is required',
        !bitbucketCloud.repoSlug && 'scm.bitbucket_cloud.repo_slug is required',
      ]
    case 'azure_devops':
      if (!azureDevops) return ['Azure DevOps SCM provider requires scm.azure_devops configuration']
      return [
        !azureDevops.organization && 'scm.azure_devops.organization is required',
        !azureDevops.project && 'scm.azure_devops.project is required',
      ]
    default:
      return [`Unknown SCM provider: "${provider}"`]
  }
}

function checkCommand(
  key: string,
  { tab, parameters, transitions }: CommandDefinition,
  isUnknown: (status: string) => boolean,
): Findings {
  const name = `Command "${key}"`
  return [
    !tab?.lifecycle.case && `${name}: tab lifecycle must be set (persistent or ephemeral)`,
    ...Object.entries(parameters).map(
      ([parameter, { type }]) =>
        !PARAMETER_TYPES.includes(type) &&
        `${name} parameter "${parameter}": unknown type "${type}" (expected "string" or "integer")`,
    ),
    ...transitions.flatMap(({ on, from, to }, index) => {
      const transition = `${name} transition[${index}]:`
      const isRepeated = transitions.findIndex((other) => other.on === on && other.from === from) < index
      return [
        !on && `${transition} "on" trigger must not be empty`,
        !to && `${transition} "to" status must not be empty`,
        from !== '' && isUnknown(from) && `${transition} "from" references undefined status "${from}"`,
        to !== '' && isUnknown(to) && `${transition} "to" references undefined status "${to}"`,
        on !== '' && from !== '' && isRepeated && `${name}: duplicate transition from "${from}" on "${on}"`,
      ]
    }),
  ]
}
