import type { BrowserContext, Page } from 'playwright-core';

/**
 * Keeps what a screen reader would say by itself: the text that comes into a live region, a piece for each change, as
 * the nearest `aria-live` or role has it. The answer gives all that was said since the page came.
 */
export async function listenIn(profile: BrowserContext): Promise<(page: Page) => Promise<string[]>> {
  await profile.addInitScript(() => {
    const said: string[] = [];
    Object.assign(window, { said });
    const isLive = (node: Node): boolean => {
      const element = node instanceof Element ? node : node.parentElement;
      if (!element?.checkVisibility() || element.closest('[aria-hidden=true], [inert]')) return false;
      const region = element.closest('[aria-live], [role=status], [role=alert], [role=log], [role=timer], output');
      return region !== null && region.getAttribute('aria-live') !== 'off' && region.role !== 'timer';
    };
    new MutationObserver((changes) => {
      for (const { type, target, addedNodes } of changes) {
        const nodes = type === 'characterData' ? [target] : addedNodes;
        for (const node of nodes) {
          const text = node.textContent?.trim();
          if (text && isLive(node)) said.push(text);
        }
      }
    }).observe(document, { subtree: true, childList: true, characterData: true });
  });
  return (page) => page.evaluate(() => Reflect.get(window, 'said') as string[]);
}
