import '@ui/window-bridge'

// Apart from the bridge, which paints the progress of the start while all this loads.
import('./application').catch((error: Error) => {
  WindowBridge.emitLog({
    level: 'error',
    category: 'renderer',
    subcategory: 'load',
    message: `the page's code could not be loaded: ${error.message}`,
  })
  // Without the confirmation dialogs, an unanswered close or quit request would wait for ever.
  WindowBridge.onCloseWindowConfirm(() => WindowBridge.confirmCloseWindow())
  WindowBridge.onQuitConfirm(() => WindowBridge.confirmQuit())
  document.documentElement.classList.remove('ivra-boot-skeleton')
  document.body.textContent = `This window could not be loaded. Close it and open it again. (${error.message})`
})
