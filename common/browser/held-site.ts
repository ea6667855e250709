/** For the agent whose page wanted to go there. */
export function heldSiteText(site: string): string {
  return `Secure mode held back the move to ${site}: that site is not open to me yet. I open it with browser.open, and the app asks the person first.`;
}
