import { request } from '../member'

export const permissionMembers = {
  /** Whether the user lets agents run the usual commands in this directory. A clone's own rules do not count. */
  'permissions.areRecommendedAllowed': request<[directory: string], boolean>(),
  'permissions.allowRecommended': request<[directory: string]>(),
}
