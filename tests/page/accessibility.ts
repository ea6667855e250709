import axe from 'axe-core';
import type { Page } from 'playwright-core';

/** What axe finds serious or critical on the screen as it stands, a line for each element. */
export async function seriousProblems(page: Page): Promise<string[]> {
  await page.evaluate(axe.source);
  return page.evaluate(async () => {
    // Something that is still fading in has no contrast yet.
    const passing = document.getAnimations().filter(({ effect }) => effect?.getTiming().iterations === 1);
    await Promise.allSettled(passing.map(({ finished }) => finished));
    const { violations } = await (Reflect.get(window, 'axe') as typeof axe).run({
      resultTypes: ['violations'],
      preload: false,
    });
    return violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .flatMap(({ id, nodes }) => nodes.map(({ target, failureSummary }) => `${id} at ${target}: ${failureSummary}`));
  });
}

/** The names of the controls that a finger cannot hit over 44 px in both directions. */
export function smallTouchTargets(page: Page, within = 'body'): Promise<string[]> {
  return page.locator(`${within} :is(button, input, select):enabled:visible`).evaluateAll((controls) =>
    controls.flatMap((control) => {
      const target = control.closest('label, .input, .stepper') ?? control;
      const { width, height } = target.getBoundingClientRect();
      // It has gone since it was found, as the line of an agent does that has ended its work.
      if (width === 0 && height === 0) return [];
      const grown = getComputedStyle(target, '::after');
      const side = Math.min(
        Math.max(width, Number.parseFloat(grown.width) || 0),
        Math.max(height, Number.parseFloat(grown.height) || 0),
      );
      return side < 43.5 ? (control.ariaLabel ?? control.textContent) : [];
    }),
  );
}

/** The texts and controls that stick out of the window at its sides, but for rows that are made to be scrolled along. */
export function cutAtTheSides(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
    const cut: string[] = [];
    while (nodes.nextNode()) {
      const node = nodes.currentNode;
      const element = node instanceof Element ? node : node.parentElement;
      const isShown = element?.checkVisibility({ opacityProperty: true, visibilityProperty: true });
      const counts = node instanceof Element ? node.matches('button, input, textarea, svg') : node.textContent?.trim();
      if (!element || !isShown || !counts) continue;
      const text = document.createRange();
      text.selectNode(node);
      const { left, right, height } = (node instanceof Element ? node : text).getBoundingClientRect();
      if (height < 2 || (left > -2 && right < innerWidth + 2)) continue;
      let around: Element | null = element;
      while (around) {
        const { overflowX, overflowY, textOverflow, whiteSpace } = getComputedStyle(around);
        const isRow = /auto|scroll/.test(overflowX) && !/auto|scroll/.test(overflowY);
        if (isRow || textOverflow === 'ellipsis' || whiteSpace === 'pre-wrap') break;
        around = around.parentElement;
      }
      if (!around) cut.push(`${Math.round(left)} to ${Math.round(right)}: ${element.ariaLabel ?? element.textContent}`);
    }
    return cut;
  });
}
