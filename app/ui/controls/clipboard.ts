export async function writeClipboard(text: string): Promise<void> {
  if (navigator.clipboard) await navigator.clipboard.writeText(text);
  else (await import('./copy-selected.ts')).copySelected(text);
}
