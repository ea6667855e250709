import type { PhoneTraffic, RelayState } from '../../../../../common/devices/relay-state.ts';
import { byteSizeText } from '../../../../../common/sizes.ts';
import { dayMs } from '../../../../../common/time/durations.ts';
import { runTimeLabel, shortTime } from '../../../controls/time-texts.ts';

const ways = { direct: 'Direct', relay: 'Via the meeting server' };

/** Browsers are the exception: for them, the home network has no HTTPS. */
export function encryptionNote(state: Pick<RelayState, 'relayed' | 'phones'>, browsersInNetwork: boolean): string {
  const note = linkNote(state);
  if (!browsersInNetwork) return note;
  return `${note.replace(/[^.]$/, '$&.')} Only browsers in your network connect without encryption (plain http), so they open no files and no secrets.`;
}

function linkNote({ relayed = [], phones = [] }: Pick<RelayState, 'relayed' | 'phones'>): string {
  const isDirect = phones.some(({ via }) => via === 'direct');
  const isRelayed = relayed.length > 0 || phones.some(({ via }) => via === 'relay');
  if (isDirect && isRelayed)
    return 'End-to-end encrypted, directly device to device where the network allows – right now partly through the meeting server, which only passes sealed data on';
  if (isRelayed)
    return 'End-to-end encrypted. Right now your devices connect through the meeting server, which only passes sealed data on and cannot read it.';
  if (isDirect)
    return 'End-to-end encrypted, directly device to device. The meeting server only helps your devices find each other.';
  return 'End-to-end encrypted, directly device to device or through the meeting server when no direct way works. The meeting server cannot read it.';
}

/** An address just emptied counts at once, whatever the old connection still says. */
export function meetingServerHint(address: string, state: RelayState | undefined, now: number): string {
  if (!address || state?.status === 'off')
    return 'Off · devices in other networks find each other there by their codes';
  if (state?.status === 'error') return state.error ? `Not connected: ${state.error}` : 'Not connected';
  if (state?.status !== 'connected') return 'Connecting…';
  const { peersOnline = 0, held } = state;
  const pcs = peersOnline === 1 ? '1 linked PC' : `${peersOnline} linked PCs`;
  return `Connected · ${pcs} online there${heldNote(held, now)}`;
}

/** The server counts its days in UTC. */
function heldNote(held: RelayState['held'], now: number): string {
  const nextDay = (Math.floor(now / dayMs) + 1) * dayMs;
  if (held === 'quota')
    return ` · fallback at today’s limit, direct only until ${runTimeLabel(nextDay, now)} at the latest`;
  return held === 'off' ? ' · fallback paused, direct only' : '';
}

export function phoneHint({ via, direct, relay, since }: PhoneTraffic, now: number): string {
  const period = since <= new Date(now).setHours(0, 0, 0, 0) ? 'today' : `since ${shortTime(since, now)}`;
  const way = via ? ways[via] : 'Not connected';
  return `${way} · ${byteSizeText(direct)} direct, ${byteSizeText(relay)} via the meeting server ${period}`;
}
