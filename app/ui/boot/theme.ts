import { computed, effect, signal } from '@preact/signals';
import { themes } from '../../../common/settings/choices.ts';
import { preferences, settingsValue } from '../data/settings.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { clientKind, isPcWindow, osName } from '../foundation/platform.ts';
import { readLocal, writeLocal } from '../foundation/storage/local-store.ts';

const themeKey = 'ot.theme';
const systemIsDark = signal(false);
/** The preference is the PC's: in a browser the theme is the system's. */
const theme = computed(() => {
  if (!isPcWindow) return 'system';
  const { theme } = preferences.value;
  if (settingsValue.value) return theme;
  // So that a dark window doesn't open in white.
  return themes.find((known) => known === readLocal(themeKey)) ?? theme;
});

/** What is drawn by script, such as a diagram, follows this. */
export const themeShade = signal<'light' | 'dark'>('light');

export function applyDocumentAttributes(): void {
  Object.assign(document.documentElement.dataset, { platform: clientKind, os: osName });
  if (isPcWindow) quietFocusUntilAKey();
}

/** `themeShade` changes last, so that whoever follows it reads the new colours. */
export function watchThemeShade(): void {
  const dark = matchMedia('(prefers-color-scheme: dark)');
  systemIsDark.value = dark.matches;
  dark.addEventListener('change', () => (systemIsDark.value = dark.matches));
  effect(() => {
    if (isPcWindow && settingsValue.value) writeLocal(themeKey, theme.value);
    setMeta('color-scheme', theme.value === 'system' ? 'light dark' : theme.value);
    const systemShade = systemIsDark.value ? 'dark' : 'light';
    const shade = theme.value === 'system' ? systemShade : theme.value;
    // By this, the company's own style sheet knows dark from light.
    document.documentElement.dataset.theme = shade;
    themeShade.value = shade;
  });
}

/** Gives the browser's own bar the colour of the page's. */
export function syncThemeColor(): void {
  themeShade.subscribe(() => setMeta('theme-color', styleValue('--chrome')));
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

/** A window that gets the focus back would else draw a ring around whatever had it last. */
function quietFocusUntilAKey(): void {
  const quiet = (on: boolean) => document.documentElement.toggleAttribute('data-focus-quiet', on);
  quiet(true);
  addEventListener('blur', () => quiet(true));
  addEventListener('keydown', () => quiet(false), { capture: true });
}

export function styleValue(name: string): string {
  return getComputedStyle(document.documentElement).getPropertyValue(name).trim();
}

function setMeta(name: string, content: string): void {
  if (content) document.querySelector(`meta[name="${name}"]`)?.setAttribute('content', content);
}
