import { randomUUID } from 'node:crypto';
import { OstrelError } from '../../../../common/errors.ts';
import { serverBaseUrl } from '../../../../common/models/server-base-url.ts';
import type { Account } from '../../../../common/records/account.ts';
import { callPlanToken, refreshPlanLogin } from '../../../models/helper-calls/lean/plan-token.ts';
import { accountHeaders, planHeaders } from '../../../models/http/account-headers.ts';
import type { Services } from '../../../services.ts';
import type { VoiceEngine } from '../../voices/voice-engine.ts';
import { createLiveCall, LiveCallError, type LivePass } from './create-live-call.ts';
import { keyDialect, type LiveDialect, planDialect } from './live-dialect.ts';
import { type LiveLink, LiveSession } from './live-session.ts';

interface Door {
  dialect: LiveDialect;
  /** Reads the login or the key at each opening. */
  pass(): Promise<LivePass>;
  /** Says whether a refused login was renewed. */
  renew?(): Promise<boolean>;
  createUrl: string;
  controlUrl(callId: string): string;
  /** By HTTP status, what the person has to do. */
  act: Record<number, string>;
  name: string;
}

type Mute = LiveLink['mute'];

/** ChatGPT Live, on the person's ChatGPT plan. */
export function codexLive(services: Services, account: Account, mute: Mute): VoiceEngine {
  const { chatGpt, openAiApi } = services.outside.addresses;
  const signIn = 'The ChatGPT login for calls needs a fresh sign-in in Codex.';
  return openThrough(services, mute, {
    name: 'ChatGPT Live',
    dialect: planDialect,
    async pass() {
      const login = await callPlanToken(account);
      const headers = { ...planHeaders(login), 'OpenAI-Alpha': 'quicksilver=v2' };
      return { headers, secrets: [login.token, login.accountId] };
    },
    renew: () => refreshPlanLogin(services, account),
    createUrl: `${chatGpt}/backend-api/codex/realtime/calls?intent=quicksilver&architecture=avas`,
    controlUrl: (id) => `${openAiApi.replace(/^http/, 'ws')}/v1/live/${encodeURIComponent(id)}`,
    act: { 401: signIn, 403: signIn, 429: 'The ChatGPT plan has no voice time left right now.' },
  });
}

/** The same voice on an API key. */
export function gptLive(services: Services, account: Account, mute: Mute): VoiceEngine {
  const sessions = `${serverBaseUrl(account)}/live/sessions`;
  const refused = 'The OpenAI API key was refused for GPT-Live.';
  return openThrough(services, mute, {
    name: 'GPT-Live',
    dialect: keyDialect,
    async pass() {
      const key = await services.accounts.apiKey(account);
      if (!key) throw new OstrelError('unavailable', `GPT-Live needs the API key of ${account.label}.`);
      return { headers: accountHeaders(key), secrets: [key] };
    },
    createUrl: sessions,
    controlUrl: (id) => `${sessions.replace(/^http/, 'ws')}/${encodeURIComponent(id)}/attach`,
    act: { 401: refused, 403: refused },
  });
}

function openThrough(services: Services, mute: Mute, door: Door): VoiceEngine {
  return async (config, events, offer) => {
    if (!offer) throw new OstrelError('bad_request', "A Live call needs the media leg's SDP offer.");
    const { dialect, createUrl } = door;
    const body = dialect.body(offer, config);
    const ids = dialect === planDialect ? sessionIds() : {};
    const create = async () => {
      const pass = await door.pass();
      const asked = { ...pass, headers: { ...pass.headers, ...ids } };
      return { pass, ...(await createLiveCall(services.outside, asked, createUrl, body)) };
    };
    const { pass, sdp, id } = await create()
      .catch(async (error) => {
        const isExpired = error instanceof LiveCallError && error.status === 401 && (await door.renew?.());
        if (isExpired) return create();
        throw error;
      })
      .catch((error) => {
        throw error instanceof LiveCallError ? openingError(error, door) : error;
      });
    const link = { services, dialect, pass, controlUrl: door.controlUrl(id), mute };
    return { session: new LiveSession(link, events), answer: sdp };
  };
}

function openingError({ status, message }: LiveCallError, { act, name }: Door): OstrelError {
  const known = act[status];
  return known
    ? new OstrelError('unavailable', known, { details: { act: true } })
    : new OstrelError('unavailable', `${name} didn't connect: ${message}`);
}

function sessionIds(): Record<string, string> {
  return { 'session-id': randomUUID(), 'thread-id': randomUUID(), 'x-session-id': randomUUID() };
}
