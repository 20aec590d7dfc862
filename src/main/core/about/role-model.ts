import type { Settings } from '@shared/schema/havrindel/v1/settings_pb'

/** The stored model choice of an agent role; undefined when the user has made none, or the role has no setting. */
export function resolveRoleModel(role: string | undefined, settings: Settings | undefined): string | undefined {
  const choices: Record<string, string | undefined> = {
    worker: settings?.workerModel,
    reviewer: settings?.reviewerModel,
    human_review: settings?.humanReviewModel,
  }
  return (role && Object.hasOwn(choices, role) && choices[role]) || undefined
}
