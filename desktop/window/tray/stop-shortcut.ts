/** Stops all work, whatever program is in front. `codes`: as Windows numbers the same keys. */
export const stopShortcut = { keys: 'Control+Alt+Shift+X', shown: 'Ctrl+Alt+Shift+X', codes: [17, 18, 16, 88] };
