import { secondMs } from '../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import type { Theme } from '../../services.ts';
import { type Bus, type BusObject, plain } from './bus.ts';

const place: BusObject = {
  name: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.Settings',
};
const [area, name] = ['org.freedesktop.appearance', 'color-scheme'];
const darkScheme = 1;

const readMs = secondMs;

/** Light until the desktop says otherwise, which may take long and keeps nobody waiting. */
export async function openTheme(bus: Bus): Promise<Theme> {
  let isDark = false;
  const listeners = new Set<() => void>();
  const take = (value: unknown) => {
    if ((plain(value) === darkScheme) === isDark) return;
    isDark = !isDark;
    for (const listener of [...listeners]) listener();
  };
  await bus.listen(place, (_, [changedArea, changedName, value]) => {
    if (changedArea === area && changedName === name) take(value);
  });
  const read = bus.call(place, 'Read', 'ss', area, name).then(
    ([value]) => take(value),
    () => {},
  );
  await waitAtMost(readMs, read);
  return {
    isDark: () => isDark,
    onChange(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
