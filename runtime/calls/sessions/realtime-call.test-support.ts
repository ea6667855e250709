import { setTimeout as sleep } from 'node:timers/promises';
import { onTestFinished, vi } from 'vitest';
import type { RealtimeEvent } from '../../../common/methods/calls.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { LiveVoice, type Mind } from '../../../fakes/live-voice/live-voice.ts';
import { hearTones, speakTones } from '../../../fakes/live-voice/tone-speech.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import type { Services } from '../../services.ts';
import { callingCompany } from '../log/calls.test-support.ts';

const pieceMs = 40;
const pieceBytes = 48 * pieceMs;

/** The company's calls have this voice, from a stand-in at the address. */
export async function useVoice(
  services: Services,
  engine: 'gpt-realtime' | 'gemini-live' | 'gpt-live',
  baseUrl: string,
) {
  const provider = engine === 'gemini-live' ? 'google' : 'openai';
  const added = await services.accounts.add({ provider, baseUrl: `${baseUrl}/v1`, apiKey: 'made-up-key' });
  services.accounts.save({ ...added, provider, state: 'ok' });
  services.settings.update({ voice: { realtime: 'auto', engine }, routing: { allowPaidFallback: true } });
}

/** Who said what in the chat, in words. */
export function linesOf({ chats, agents }: Services, chatId: string): string[] {
  const lines = chats.messages(chatId, { limit: 50 }).filter(({ kind }) => kind === 'text');
  return lines.map(({ authorId, body }) => `${agents.get(authorId)?.name ?? authorId}: ${body}`);
}

/** A company whose calls have a voice over this runtime. */
export async function realtimeCompany(engine: 'gpt-realtime' | 'gemini-live', mind: Partial<Mind> = {}) {
  const live = await LiveVoice.start(mind);
  onTestFinished(() => live.close());
  const company = await callingCompany();
  const { services, chatId } = company;
  await useVoice(services, engine, live.baseUrl);
  return {
    ...company,
    live,
    lines: () => linesOf(services, chatId),
    /** A page that opens the voice, speaks, and fetches what comes, as long as its connection holds. */
    async device(scope: CallerScope = callers.window, options: { callId?: string; takeover?: boolean } = {}) {
      const link = new AbortController();
      const call = <Name extends string>(method: Name, params: object) =>
        callMethod(services, method, params, scope, { signal: link.signal });
      const { callId } = await call('calls.start', { conversationId: chatId, ...options });
      const { sessionId } = await call('calls.realtimeOpen', { conversationId: chatId, callId });
      const heard: RealtimeEvent[] = [];
      const device = {
        call,
        callId,
        sessionId,
        heard,
        link,
        closed: '',
        kinds: () => heard.map(({ type }) => type).filter((type, at, all) => type !== all[at - 1]),
        sound: (events = heard) =>
          hearTones(Buffer.concat(events.map((one) => Buffer.from('data' in one ? one.data : '', 'base64'))), 24_000),
        /** As fast as people speak. */
        async say(text: string) {
          const sound = Buffer.concat([speakTones(text, 24_000), new Uint8Array(24_000)]);
          const startedAt = performance.now();
          for (let piece = 0; piece * pieceBytes < sound.length; piece++) {
            const audio = sound.subarray(piece * pieceBytes, (piece + 1) * pieceBytes).toString('base64');
            await call('calls.realtimeSend', { sessionId, audio });
            await sleep(startedAt + (piece + 1) * pieceMs - performance.now());
          }
        },
        hears: (type: RealtimeEvent['type']) =>
          vi.waitFor(() => {
            if (!heard.some((one) => one.type === type)) throw new Error(`never heard: ${type}`);
          }, 5000),
      };
      void (async () => {
        for (let after = 0; !device.closed && !link.signal.aborted; ) {
          const { events, next, closed = '' } = await call('calls.realtimePull', { sessionId, after });
          heard.push(...events);
          after = next;
          device.closed = closed;
        }
      })();
      return device;
    },
  };
}
