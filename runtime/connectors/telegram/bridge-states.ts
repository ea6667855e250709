import { type Bridge, type BridgeView, bridgeView } from '../../../common/records/bridge.ts';
import type { BridgeStore } from '../../org/bridges/bridge-store.ts';
import type { Services } from '../../services.ts';
import type { TelegramStreams } from './telegram-streams.ts';

export interface SendError {
  text: string;
  /** Telegram takes nothing for this chat until somebody has changed something there. */
  isRefused: boolean;
}

/** How each bridge stands, and the events that tell of it. */
export class BridgeStates {
  /** As last announced: a chat takes its bridges' records with it before anybody hears of it. */
  readonly #announced = new Map<string, BridgeView>();
  /** Why the last line did not arrive, by bridge. */
  readonly #sendErrors = new Map<string, SendError>();
  /** Those that no further try brings back. */
  readonly #forPerson = new Set<string>();

  constructor(
    private readonly services: Pick<Services, 'bus' | 'clock'>,
    private readonly store: BridgeStore,
    private readonly streams: TelegramStreams,
  ) {}

  announce(bridge: Bridge): void {
    const view = bridgeView(bridge);
    this.#announced.set(bridge.id, view);
    this.services.bus.emit('bridge.upserted', view);
  }

  /** A bridge works when its bot is read and its last line arrived. */
  refresh(id: string): void {
    const { status, error, final } = this.streams.of(id)?.state ?? { status: 'error', error: 'Not running.' };
    const sendError = this.#sendErrors.get(id);
    if (status !== 'error' && sendError) this.set(id, 'error', sendError.text, sendError.isRefused);
    else this.set(id, status, error, final);
  }

  set(id: string, status: string, error?: string, needsPerson = false): void {
    if (needsPerson) this.#forPerson.add(id);
    else this.#forPerson.delete(id);
    const changed = this.store.setStatus(id, status, error, this.services.clock.now());
    if (changed) this.announce(changed);
  }

  needsPerson(id: string): boolean {
    return this.#forPerson.has(id);
  }

  /** Without an error, the last line arrived. */
  sent(id: string, error?: SendError): void {
    if (error) this.#sendErrors.set(id, error);
    else if (!this.#sendErrors.delete(id)) return;
    this.refresh(id);
  }

  /** Follows a group that became a supergroup. Those have negative ids: any other would be somebody's private chat. */
  move(id: string, externalChatId: string): void {
    if (!externalChatId.startsWith('-')) return;
    this.store.setExternalChatId(id, externalChatId, this.services.clock.now());
    const bridge = this.store.get(id);
    if (bridge) this.announce(bridge);
  }

  /** The bridges whose records are gone. */
  lost(): string[] {
    return [...this.#announced.keys()].filter((id) => !this.store.get(id));
  }

  stopped(id: string): void {
    const known = this.#announced.get(id);
    this.#announced.delete(id);
    this.#sendErrors.delete(id);
    this.#forPerson.delete(id);
    if (!known) return;
    const { error: _, owner: __, ...view } = known;
    this.services.bus.emit('bridge.upserted', { ...view, status: 'stopped', updatedAt: this.services.clock.now() });
  }
}
