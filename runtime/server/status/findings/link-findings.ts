import { transports } from '../../../../common/connectors/transports.ts';
import type { RelayState } from '../../../../common/devices/relay-state.ts';
import { appName, type ConnectedApp } from '../../../../common/records/connected-app.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { cleanName } from '../../../../common/text/clean-name.ts';
import { countOf, cutText } from '../../../../common/text/cut-text.ts';
import type { ReachablePhone } from '../../../devices/phones/list-phones.ts';
import { type Finding, groupFindings, type StatusWord } from '../../../storage/status-entry.ts';
import type { BridgeFact } from '../status-facts.ts';

const overShareText =
  'through its tunnel today – past 25 % of its daily budget per device (256 MB); a phone goes direct when it reaches an address of a device (same network, or the peer port open on the router), and past the budget a tunnel closes until 00:00 UTC';

const bridgeStates: [status: string, word: StatusWord, text: string][] = [
  ['connected', 'ok', 'connected'],
  ['connecting', 'waits', 'connecting'],
  ['error', 'needs you', 'in error'],
];

export function meetingFindings(state: RelayState): Finding[] {
  const over = (state.phones ?? [])
    .filter(({ overShare }) => overShare)
    .map(({ name, relay }) => `${cleanName(name)} (${Math.round(relay / mebibyte)} MB)`);
  const link = meetingLink(state);
  return over.length > 0 ? [link, ['fallback', `${over.join(', ')} ${overShareText}`]] : [link];
}

function meetingLink({ status, error, held }: RelayState): Finding {
  if (status === 'off') return ['ok', 'off – no address set; PCs on this network still find each other'];
  if (status === 'connecting') return ['waits', 'connecting'];
  if (status !== 'connected') {
    const why = error ? ` (${cutText(error, 60)})` : '';
    return ['fallback', `not reachable${why} – it retries; links on this network go on`];
  }
  if (!held) return ['ok', 'connected'];
  const tunnel = held === 'quota' ? 'used up for today' : 'switched off';
  return ['fallback', `connected, its fallback tunnel is ${tunnel} – direct links go on`];
}

export function phoneFindings(phones: ReachablePhone[]): Finding[] {
  const problems: Finding[] = [];
  const fine: string[] = [];
  for (const { via, use, pc, ...phone } of phones) {
    const name = cleanName(phone.name);
    const where = [via === 'adb' && 'ADB', pc && `on ${cleanName(pc)}`].filter(Boolean).join(', ');
    if (where || use === 'on') fine.push(`${name} (${where || 'phone use on'})`);
    else if (use === 'off')
      problems.push(['needs you', `${name}: phone use is off – the person turns it on in the app`]);
  }
  return groupFindings(problems, fine, (list) => `linked: ${list}`);
}

export function appFindings(apps: ConnectedApp[]): Finding[] {
  const problems = apps.filter(({ status }) => status !== 'ok' && status !== 'off').map(appProblem);
  const fine = apps.filter(({ status }) => status === 'ok').map(appName);
  return groupFindings(problems, fine, (names) => `connected: ${names}`);
}

function appProblem(app: ConnectedApp): Finding {
  const name = appName(app);
  const error = app.error ? ` – ${cutText(app.error, 80)}` : '';
  switch (app.status) {
    case 'connecting':
      return ['waits', `${name}: connecting`];
    case 'waiting':
      return ['needs you', `${name}: its sign-in page is open – the person finishes it there`];
    case 'signin':
      return ['needs you', `${name}: ${accessOf(app, error)}`];
    default:
      return ['needs you', `${name}: error${error}`];
  }
}

function accessOf({ waits, transport }: ConnectedApp, error: string): string {
  if (waits) return 'waits until the person allows it in Settings › Apps';
  if (transports[transport].password)
    return `its login was refused${error} – the person changes the password in Settings › Apps`;
  return transport === 'http'
    ? `needs access${error} – apps.reconnect opens its sign-in page, if it has one`
    : `needs a key${error}`;
}

export function bridgeFindings(bridges: BridgeFact[]): Finding[] {
  return bridgeStates.flatMap(([status, word, text]): Finding[] => {
    const found = bridges.filter((bridge) => bridge.status === status);
    const reasons = [...new Set(found.flatMap(({ error }) => error ?? []))].join(' ');
    const why = reasons && ` – ${cutText(reasons, 160)}`;
    return found.length > 0 ? [[word, `${countOf(found.length, 'bridge')} ${text}${why}`]] : [];
  });
}
