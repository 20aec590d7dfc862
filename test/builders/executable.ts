export const executable = (name: string) => (process.platform === 'win32' ? `${name}.exe` : name)
