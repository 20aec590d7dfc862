/// <reference types="vite/client" />

/** Every migration's text by its path, built into the program. */
export const migrationFiles: Record<string, string> = import.meta.glob('/migrations/*.sql', {
  query: '?raw',
  import: 'default',
  eager: true,
})
