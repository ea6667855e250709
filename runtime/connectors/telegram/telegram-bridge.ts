import type { BridgeKind } from '../../../common/bridges/bridge-kinds.ts';
import { isPrivateTelegramChat } from '../../../common/bridges/telegram-forms.ts';
import { errorText, throwBadRequest, throwNotFound } from '../../../common/errors.ts';
import { systemId } from '../../../common/ids.ts';
import { type Bridge, type BridgeLinkCode, type BridgeView, bridgeView } from '../../../common/records/bridge.ts';
import type { Message } from '../../../common/records/message.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { modelFetch } from '../../net/outgoing/model-fetch.ts';
import { BridgeStore } from '../../org/bridges/bridge-store.ts';
import type { Services } from '../../services.ts';
import { cameFromElsewhere } from '../../storage/arrived.ts';
import { TelegramApi } from './api/telegram-api.ts';
import { maskBotToken } from './api/telegram-error.ts';
import { BridgeStates } from './bridge-states.ts';
import { connectTelegram, type NewTelegramBridge, plainToken } from './connect-telegram.ts';
import { OwnerLinkCodes } from './owner-link-codes.ts';
import { receiveMessage } from './receive-message.ts';
import { checkChat, deliverPieces, OutgoingLines, sendUnsent, UnsentLines } from './send-lines.ts';
import { botIdOf, TelegramStreams } from './telegram-streams.ts';

const noToken = 'The bot token is missing in the vault. Connect again.';

/** Mirrors chats of the company into Telegram chats and back, through bots that the person made. */
export class TelegramBridge {
  readonly kind: BridgeKind = 'telegram';
  readonly api: TelegramApi;
  readonly store: BridgeStore;
  readonly streams: TelegramStreams;
  readonly states: BridgeStates;
  readonly codes: OwnerLinkCodes;
  /** Settles when the stored bridges are read again. */
  resumed?: Promise<void>;
  readonly #lines: OutgoingLines;
  readonly #unsent: UnsentLines;
  readonly #queues = new Map<string, SerialQueue>();
  readonly #shutdown = new AbortController();
  #unsubscribes: (() => void)[] = [];

  constructor(readonly services: Services) {
    const { outside, db, clock, log } = services;
    this.api = new TelegramApi(outside.addresses.telegramApi, modelFetch(outside));
    this.store = new BridgeStore(db);
    this.codes = new OwnerLinkCodes(clock);
    this.#unsent = new UnsentLines(services);
    this.#lines = new OutgoingLines(services.chats.messageStore.streamingElsewhere());
    this.streams = new TelegramStreams({
      api: this.api,
      clock,
      log,
      onUpdates: async ({ bridges }, updates) => {
        for (const { message } of updates)
          if (message && !this.signal.aborted) await receiveMessage(this, message, bridges);
      },
      onOffset: ({ bridges }, offset) => this.store.setCursor([...bridges], String(offset)),
      onState: ({ bridges }) => {
        for (const bridgeId of bridges) {
          guarded(log, 'telegram bridge state not stored', () => this.states.refresh(bridgeId), { bridgeId });
        }
      },
    });
    this.states = new BridgeStates(services, this.store, this.streams);
  }

  /** Ends every request and wait. */
  get signal(): AbortSignal {
    return this.#shutdown.signal;
  }

  start(): void {
    if (this.resumed || this.signal.aborted) return;
    const { bus, log, secrets } = this.services;
    for (const bridgeId of new Set(this.#unsent.list().map((line) => line.bridgeId))) void this.#sendUnsent(bridgeId);
    this.#unsubscribes = [
      bus.on('message.created', (line) => this.#lines.created(line) && this.#mirror(line)),
      bus.on('message.updated', (line) => this.#lines.updated(line) && this.#mirror(line)),
      bus.on('message.removed', ({ id }) => this.#lines.removed(id)),
      secrets.observe((id) => this.#takeSecret(id)),
      bus.on('conversation.removed', () => {
        for (const id of this.states.lost()) this.#untrack(id);
      }),
      // A PC that did not know of the mark yet, or has taken its own bridge away, sends the chat without it.
      bus.on('conversation.upserted', (chat) => {
        const isUnmarked = cameFromElsewhere(chat) && !chat.settings.bridged;
        if (isUnmarked && this.store.list(chat.id).length > 0) this.markChat(chat.id);
      }),
    ];
    for (const chatId of new Set(this.store.list().map((bridge) => bridge.conversationId))) this.markChat(chatId);
    this.resumed = guardedAsync(log, 'telegram bridges not resumed', () => resumeBridges(this));
  }

  async stop(): Promise<void> {
    this.#shutdown.abort();
    for (const unsubscribe of this.#unsubscribes) unsubscribe();
    this.codes.clear();
    await Promise.all([this.streams.stop(), this.resumed]);
  }

  /** Those of this messenger. */
  stored(): Bridge[] {
    return this.store.list().filter(({ kind }) => kind === this.kind);
  }

  list(conversationId?: string): BridgeView[] {
    return this.store.list(conversationId).map(bridgeView);
  }

  require(id: string): Bridge {
    return this.store.get(id) ?? throwNotFound('Bridge', { id });
  }

  connectTelegram(given: NewTelegramBridge): Promise<BridgeView> {
    return connectTelegram(this, given);
  }

  /** The token stays in the vault. */
  disconnect(id: string): void {
    const { conversationId } = this.require(id);
    this.store.remove(id);
    this.#untrack(id);
    this.markChat(conversationId);
  }

  /** Agents on other PCs learn by the chat who reads along. */
  markChat(chatId: string): void {
    const { chats, log } = this.services;
    const settings = { bridged: this.store.list(chatId).length > 0 || undefined };
    const mark = () => {
      if (chats.require(chatId).settings.bridged !== settings.bridged) chats.update(chatId, { settings }, systemId);
    };
    guarded(log, 'bridged chat not marked', mark, { chatId });
  }

  linkOwner(id: string): BridgeLinkCode {
    if (this.require(id).externalChatId.startsWith('@')) {
      const text = 'Channel posts have no sender to link. Link a private chat or a group with the bot instead.';
      throwBadRequest(text, { param: 'id' });
    }
    return this.codes.issue(id);
  }

  unlinkOwner(id: string): BridgeView {
    const { owner, externalChatId } = this.require(id);
    this.codes.withdraw(id);
    if (isPrivateTelegramChat(externalChatId))
      throwBadRequest('Who writes in a private chat speaks as the person until it is disconnected.', { param: 'id' });
    if (owner) {
      this.store.setOwner(id, undefined, this.services.clock.now());
      this.services.log.info('telegram owner account unlinked', { bridgeId: id });
      this.states.announce(this.require(id));
    }
    return bridgeView(this.require(id));
  }

  /**
   * Lets the bridge work with its bot, which is read from `offset` on unless somebody reads it already. Resolves once it is
   * known whether Telegram takes what is said there.
   */
  track(id: string, token: string, offset?: number): Promise<void> {
    const isSameBot = this.streams.fits(id, token);
    if (!isSameBot) this.streams.leave(id);
    const stream = this.streams.ensure(token, isSameBot ? offset : undefined);
    stream.bridges.add(id);
    if (stream.offset !== undefined) this.store.setCursor([id], String(stream.offset));
    this.states.refresh(id);
    return this.sendAgain(id);
  }

  /** What Telegram refused may be welcome now. */
  sendAgain(id: string): Promise<void> {
    return this.#unsent.list(id).length > 0 ? this.#sendUnsent(id) : this.#enqueue(id, () => checkChat(this, id));
  }

  isHeldUp(id: string): boolean {
    return this.states.needsPerson(id) || this.#unsent.list(id).length > 0;
  }

  /** With the bot's token as the vault has it now. */
  async tryAgain(id: string): Promise<void> {
    const bridge = this.require(id);
    const token = await plainToken(this.services.secrets, bridge, this.api.host);
    if (!this.signal.aborted && this.store.get(id)) void this.track(id, token, readFrom(bridge));
  }

  /** After what the bridge was given to send before. Different bridges send side by side. */
  send(id: string, pieces: readonly string[]): void {
    void this.#enqueue(id, () => deliverPieces(this, id, () => pieces));
  }

  /** A bot's token was deleted, or is another one. */
  #takeSecret(secretId: string): void {
    const { secrets, log } = this.services;
    for (const { id } of this.stored().filter((bridge) => bridge.secretId === secretId)) {
      if (secrets.find(secretId)) {
        void guardedAsync(log, 'a new bot token was not taken up', () => this.tryAgain(id), { bridgeId: id });
      } else {
        this.streams.leave(id);
        this.states.set(id, 'error', noToken, true);
      }
    }
  }

  #sendUnsent(bridgeId: string): Promise<void> {
    return this.#enqueue(bridgeId, () => sendUnsent(this, this.#unsent, bridgeId));
  }

  /** Never rejects. */
  #enqueue(id: string, job: () => Promise<unknown>): Promise<void> {
    const queue = this.#queues.get(id) ?? new SerialQueue();
    this.#queues.set(id, queue);
    return queue
      .run(async () => {
        // What is said right after the start waits until the bots are known.
        await this.resumed;
        await job();
      })
      .catch((error) => {
        const fields = { bridgeId: id, error: maskBotToken(errorText(error)) };
        this.services.log.error('telegram outbound queue failed', fields);
      });
  }

  #mirror(line: Message): void {
    const bridges = this.list(line.conversationId).filter(({ kind }) => kind === this.kind);
    for (const { id } of bridges) {
      this.#unsent.put({ bridgeId: id, messageId: line.id, seq: line.seq, from: 0 });
      void this.#sendUnsent(id);
    }
  }

  #untrack(id: string): void {
    this.streams.leave(id);
    this.#unsent.forget(id);
    this.#queues.delete(id);
    this.codes.withdraw(id);
    this.states.stopped(id);
  }
}

/** Stored bridges go on reading where they stopped, so what was written meanwhile still arrives. */
async function resumeBridges(telegram: TelegramBridge): Promise<void> {
  const { services, api, states, signal } = telegram;
  const found: { id: string; botId: string; token: string; offset: number }[] = [];
  for (const secretId of new Set(telegram.stored().map((bridge) => bridge.secretId))) {
    const token = await plainToken(services.secrets, { secretId }, api.host).catch(() => undefined);
    if (signal.aborted) return;
    for (const bridge of telegram.stored().filter((each) => each.secretId === secretId)) {
      const { id } = bridge;
      states.announce(bridge);
      if (token) found.push({ id, botId: botIdOf(token), token, offset: readFrom(bridge) ?? -1 });
      else states.set(id, 'error', noToken, true);
    }
  }
  for (const { id, botId, token } of found) {
    const offset = Math.max(...found.filter((each) => each.botId === botId).map((each) => each.offset));
    const track = () => void telegram.track(id, token, offset < 0 ? undefined : offset);
    guarded(services.log, 'telegram bridge not resumed', track, { bridgeId: id });
  }
}

/** The next update that the bridge asks for, where it has read any. */
function readFrom({ cursor = '' }: Bridge): number | undefined {
  return /^\d+$/.test(cursor) ? Number(cursor) : undefined;
}
