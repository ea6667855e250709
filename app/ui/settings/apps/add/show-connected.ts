/** Leads from the forms at the page's end to its start, where the new row says whether it works. */
export function showConnected(): void {
  document.getElementById('settings-apps')?.scrollIntoView({ block: 'center' });
}
