import type { Theme } from '../../services.ts';
import { type Bus, type Place, plain } from './bus.ts';

const place: Place = {
  name: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.Settings',
};
const [area, name] = ['org.freedesktop.appearance', 'color-scheme'];
const dark = 1;

/** Nothing on a desktop that doesn't tell. */
export async function openTheme(bus: Bus): Promise<Theme | undefined> {
  const answer = await bus.call(place, 'Read', 'ss', area, name).catch(() => undefined);
  if (!answer) return undefined;
  let scheme = plain(answer[0]);
  const listeners = new Set<() => void>();
  await bus.listen(place, (_, [changedArea, changedName, value]) => {
    if (changedArea !== area || changedName !== name) return;
    scheme = plain(value);
    for (const listener of [...listeners]) listener();
  });
  return {
    isDark: () => scheme === dark,
    onChange(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
