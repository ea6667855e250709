import { clamp } from '../../common/clamp.ts';
import { eachField } from '../../common/columns.ts';
import { errorText, OstrelError } from '../../common/errors.ts';
import { asNumber, asObject, type JsonObject } from '../../common/json.ts';
import { maxTabIdLength } from '../../common/methods/tabs.ts';
import type { TabPosition } from '../../common/records/side-tabs.ts';
import type { Services } from '../services.ts';
import { localTabId, tabIdForPcs } from './shared-form.ts';

const maxPositions = 200;

/** The latest position of each tab, so that a document opens at the same place in another window and on another PC. */
export class TabPositions {
  readonly #byTab = new Map<string, TabPosition>();

  constructor(private readonly services: Pick<Services, 'bus' | 'devices' | 'log' | 'pcs'>) {}

  /** From a page of this PC. */
  report(position: TabPosition): void {
    const { devices, log, pcs } = this.services;
    this.#keep(position);
    const sent = { ...position, tab: tabIdForPcs(position.tab, pcs.self()?.id ?? '') };
    for (const { id } of pcs.own()) {
      if (!devices.isOnline(id)) continue;
      devices.call(id, 'tabs.position', sent).catch((error) => {
        log.debug('tab position not sent', { peer: id, error: errorText(error) });
      });
    }
  }

  /** From another PC of the person. What is no position is ignored. */
  receive(sent: unknown, pc: string): { ok: true } {
    const { pcs } = this.services;
    if (!pcs.isOwnPc(pc)) throw new OstrelError('forbidden', "Tab positions come only from the CEO's own PCs.");
    const position = tabPositionOf(asObject(sent));
    if (position) this.#keep({ ...position, tab: localTabId(position.tab, pcs.self()?.id ?? '') });
    return { ok: true };
  }

  list(): TabPosition[] {
    return [...this.#byTab.values()];
  }

  #keep(position: TabPosition): void {
    this.#byTab.delete(position.tab);
    this.#byTab.set(position.tab, position);
    const [oldest = ''] = this.#byTab.keys();
    if (this.#byTab.size > maxPositions) this.#byTab.delete(oldest);
    this.services.bus.emit('tabs.position', position);
  }
}

export function tabPositionOf(sent: JsonObject): TabPosition | undefined {
  const { tab, from } = sent;
  const [fraction, line, time] = [sent.fraction, sent.line, sent.time].map(asNumber);
  if (typeof tab !== 'string' || !tab || tab.length > maxTabIdLength) return undefined;
  if (typeof from !== 'string' || from.length > 64 || fraction === undefined) return undefined;
  if ([sent.line, sent.time].some((given) => given !== undefined && (asNumber(given) ?? -1) < 0)) return undefined;
  return eachField<TabPosition>({
    tab,
    fraction: clamp(fraction, 0, 1),
    line: line && Math.floor(line),
    time,
    from,
  });
}
