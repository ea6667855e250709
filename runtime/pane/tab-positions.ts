import { clamp } from '../../common/clamp.ts';
import { dropUndefined } from '../../common/columns.ts';
import { asNumber, type JsonObject } from '../../common/json.ts';
import { maxTabIdLength } from '../../common/methods/tabs.ts';
import type { TabPosition } from '../../common/records/side-tabs.ts';
import type { Services } from '../services.ts';

const maxPositions = 200;

/** The latest position of each tab, so that a document opens at the same place in another window. */
export class TabPositions {
  readonly #byTab = new Map<string, TabPosition>();

  constructor(private readonly services: Pick<Services, 'bus'>) {}

  report(position: TabPosition): void {
    this.#byTab.delete(position.tab);
    this.#byTab.set(position.tab, position);
    const [oldest = ''] = this.#byTab.keys();
    if (this.#byTab.size > maxPositions) this.#byTab.delete(oldest);
    this.services.bus.emit('tabs.position', position);
  }

  list(): TabPosition[] {
    return [...this.#byTab.values()];
  }
}

export function tabPositionOf(sent: JsonObject): TabPosition | undefined {
  const { tab, from } = sent;
  const [fraction, line, time] = [sent.fraction, sent.line, sent.time].map(asNumber);
  if (typeof tab !== 'string' || !tab || tab.length > maxTabIdLength) return undefined;
  if (typeof from !== 'string' || from.length > 64 || fraction === undefined) return undefined;
  if ([sent.line, sent.time].some((given) => given !== undefined && (asNumber(given) ?? -1) < 0)) return undefined;
  return dropUndefined({
    tab,
    fraction: clamp(fraction, 0, 1),
    line: line && Math.floor(line),
    time,
    from,
  });
}
