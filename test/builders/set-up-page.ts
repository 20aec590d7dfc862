// Some stores use the window bridge as soon as they are imported, so a page's test needs it before its own imports.
if ('document' in globalThis) await import('./page-main-process')

export {}
