import { Variant } from '@jellybrick/dbus-next';
import { attempt } from '../../../../../common/attempt.ts';
import type { MenuEntry } from '../../../services.ts';
import type { Bus } from '../bus.ts';

const name = 'com.canonical.dbusmenu';

/** An entry with its number, which is its place in the list of all, and the numbers of what lies in it. */
interface Line {
  entry: MenuEntry | undefined;
  inside: number[];
}

/** The menu of the tray icon, which the desktop's panel draws. */
export class TrayMenu {
  readonly path = '/Menu';
  #lines: Line[] = [{ entry: undefined, inside: [] }];
  #revision = 1;

  constructor(private readonly bus: Bus) {
    const press = (id: unknown, what: unknown) => {
      const entry = this.#lines[Number(id)]?.entry;
      if (what === 'clicked' && entry && entry !== 'line') attempt(() => entry.run?.());
    };
    bus.offer(this.path, name, {
      properties: { Version: () => new Variant('u', 3), Status: () => new Variant('s', 'normal') },
      methods: {
        GetLayout: (parent) => ['u(ia{sv}av)', this.#revision, this.#layout(Number(parent))],
        GetGroupProperties: (ids) => ['a(ia{sv})', this.#properties(Array.isArray(ids) ? ids : [])],
        Event(id, what) {
          press(id, what);
          return undefined;
        },
        // This is what panels really call.
        EventGroup(events) {
          for (const [id, what] of Array.isArray(events) ? events : []) press(id, what);
          return ['ai', []];
        },
        AboutToShow: () => ['b', false],
        AboutToShowGroup: () => ['aiai', [], []],
      },
    });
  }

  set(entries: MenuEntry[]): void {
    this.#lines = [];
    this.#add(undefined, entries);
    this.bus.tell(this.path, name, 'LayoutUpdated', 'ui', ++this.#revision, 0);
  }

  #add(entry: MenuEntry | undefined, entries: MenuEntry[]): number {
    const line: Line = { entry, inside: [] };
    const id = this.#lines.push(line) - 1;
    line.inside = entries.map((inner) => this.#add(inner, inner === 'line' ? [] : (inner.entries ?? [])));
    return id;
  }

  #layout(id: number): [number, Record<string, Variant>, Variant[]] {
    const line = this.#lines[id];
    const inside = (line?.inside ?? []).map((inner) => new Variant('(ia{sv}av)', this.#layout(inner)));
    return [id, line ? look(line) : {}, inside];
  }

  #properties(wanted: unknown[]): [number, Record<string, Variant>][] {
    const known = this.#lines.map((line, id): [number, Record<string, Variant>] => [id, look(line)]);
    return wanted.length === 0 ? known : known.filter(([id]) => wanted.includes(id));
  }
}

function look({ entry, inside }: Line): Record<string, Variant> {
  const opens = { 'children-display': new Variant('s', 'submenu') };
  if (!entry) return opens;
  if (entry === 'line') return { type: new Variant('s', 'separator') };
  const { label, checked, shortcut } = entry;
  return {
    // One underscore would mark the letter after it as a key.
    label: new Variant('s', label.replaceAll('_', '__')),
    ...(checked !== undefined && {
      'toggle-type': new Variant('s', 'checkmark'),
      'toggle-state': new Variant('i', checked ? 1 : 0),
    }),
    // A panel goes on showing that of an earlier entry until it hears of none.
    shortcut: new Variant('aas', shortcut ? [shortcut.replace('Ctrl', 'Control').split('+')] : []),
    ...(inside.length > 0 && opens),
  };
}
