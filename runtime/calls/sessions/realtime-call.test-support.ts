import { onTestFinished, vi } from 'vitest';
import type { RealtimeEvent } from '../../../common/methods/calls.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { LiveVoice, type Mind } from '../../../fakes/live-voice/live-voice.ts';
import { hearTones, speakTones } from '../../../fakes/live-voice/tone-speech.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { callingCompany } from '../log/calls.test-support.ts';

/** 40 ms. */
const pieceBytes = 1920;

/** A company whose calls have the stand-in of this provider as their voice. */
export async function realtimeCompany(provider: 'openai' | 'google', mind: Partial<Mind> = {}) {
  const live = await LiveVoice.start(mind);
  onTestFinished(() => live.close());
  const company = await callingCompany();
  const { services, chatId } = company;
  const added = await services.accounts.add({ provider, baseUrl: `${live.baseUrl}/v1`, apiKey: 'made-up-key' });
  services.accounts.save({ ...added, provider, state: 'ok' });
  const engine = provider === 'openai' ? 'gpt-realtime' : 'gemini-live';
  services.settings.update({ voice: { realtime: 'auto', engine }, routing: { allowPaidFallback: true } });
  return {
    ...company,
    live,
    /** Who said what in the chat, in words. */
    lines: () =>
      services.chats
        .messages(chatId, { limit: 50 })
        .filter(({ kind }) => kind === 'text')
        .map(({ authorId, body }) => `${services.org.get(authorId)?.name ?? authorId}: ${body}`),
    /** A page that opens the voice, speaks, and fetches what comes, as long as its connection holds. */
    async device(scope: CallerScope = callers.window, options: { callId?: string; takeover?: boolean } = {}) {
      const link = new AbortController();
      const call = <Name extends string>(method: Name, params: object) =>
        callMethod(services, method, params, scope, { signal: link.signal });
      const { sessionId, callId } = await call('calls.realtimeOpen', { conversationId: chatId, ...options });
      const heard: RealtimeEvent[] = [];
      const device = {
        ...{ call, callId, sessionId, heard, link, closed: '' },
        kinds: () => heard.map(({ type }) => type).filter((type, at, all) => type !== all[at - 1]),
        sound: (events = heard) =>
          hearTones(Buffer.concat(events.map((one) => Buffer.from('data' in one ? one.data : '', 'base64'))), 24_000),
        async say(text: string) {
          const sound = Buffer.concat([speakTones(text, 24_000), new Uint8Array(48 * 1000)]);
          for (let at = 0; at < sound.length; at += pieceBytes) {
            const audio = sound.subarray(at, at + pieceBytes).toString('base64');
            await call('calls.realtimeSend', { sessionId, audio });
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
