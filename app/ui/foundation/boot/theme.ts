import { rpc } from '../link/rpc.ts';
import { clientKind, osName } from '../platform.ts';

/** `data-theme` stays "system": in a browser the theme is the system's. */
export function applyDocumentAttributes(): void {
  Object.assign(document.documentElement.dataset, { platform: clientKind, os: osName });
}

/** Gives the browser's own bar the colour of the page's. */
export function syncThemeColor(): void {
  const sync = () => {
    const color = getComputedStyle(document.documentElement).getPropertyValue('--chrome').trim();
    if (color) document.querySelector('meta[name="theme-color"]')?.setAttribute('content', color);
  };
  sync();
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', sync);
}

/** The company's own style sheet, after the app's so that it wins. */
export function wireThemeCss(): void {
  const style = Object.assign(document.createElement('style'), { id: 'ot-theme-css' });
  document.head.append(style);
  const apply = ({ css }: { css: string }) => {
    if (style.textContent !== css) style.textContent = css;
  };
  rpc.on('theme.updated', apply);
  rpc.onOpen(() => rpc.call('theme.get').then(apply, () => {}));
}
