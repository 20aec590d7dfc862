export interface UpdateState {
  downloaded: boolean
  releaseName?: string
}
