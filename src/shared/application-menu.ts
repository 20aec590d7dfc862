/** An item of the application menu as the in-window menu bar draws it. */
export interface MenuTemplateItem {
  label?: string
  role?: string
  accelerator?: string
  enabled?: boolean
  checked?: boolean
  type?: 'separator'
  kind?: 'brand'
  actionId?: string
  submenu?: MenuTemplateItem[]
}
