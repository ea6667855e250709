import { firstChars } from '../text/cut-text.ts';

/** For an agent that works for others than the owner, where a public name turned out to be of the owner's network. */
export function ledInsideText(site: string): string {
  return `${site} leads into the owner's own network, and I open nothing there for others.`;
}

/** For the agent whose step would go into a frame of the page. */
export function heldFrameText(site: string): string {
  return `This part of the page shows ${site}, a site that is not open to me in Secure mode, so nothing was done there. I open it with browser.open, and the app asks the person first.`;
}

/** For the agent whose page wanted to go there. */
export function heldSiteText(site: string): string {
  return `Secure mode held back the move to ${site}: that site is not open to me yet. I open it with browser.open, and the app asks the person first.`;
}

/** For the agent whose page led on to a link that came by mail. */
export function heldLinkText(address: string): string {
  return `The page leads on to ${firstChars(address, 500)}, a link that came by mail, so it was not followed. I open it with browser.open, and the app asks the person first.`;
}
