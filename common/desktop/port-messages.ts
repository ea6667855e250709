// What the desktop process and the company's runtime, its child, say to each other. Calls and events have ports of their
// own, which come with "connect".
import type { AppToken } from '../app-token.ts';
import type { ErrorData } from '../errors.ts';
import type { RuntimeEvents } from '../events.ts';
import { asObject, isPlainObject, type JsonObject } from '../json.ts';
import type { PointerPoint } from '../records/pointer.ts';
import type { AppFacts, PowerEvent } from './host-adapter.ts';

export const portProtocol = 1;

/** The runtime knows its own resources. */
export type DesktopFacts = Omit<AppFacts, 'resourcesDir'>;

export interface RuntimeInit {
  type: 'init';
  token: AppToken;
  personToken?: AppToken;
  protocol: typeof portProtocol;
  app: DesktopFacts;
  /** The host operations that this desktop has. */
  offers: string[];
}

/** "main" is the desktop process itself, "desktop" the person at the window. */
export type PortClient = 'main' | 'desktop';

export type HostResult = { type: 'host-result'; id: number } & (
  | { ok: true; result: unknown }
  | { ok: false; error: ErrorData }
);

/** What came of setting up the Windows service for the lock screen. */
export interface BrokerReport {
  state: 'installed' | 'other-user' | 'later' | 'declined' | 'unanswered' | 'failed';
  /** The script that sets it up. */
  script: string;
  /** Of the script, where it says what went wrong. */
  code?: number;
}

export interface DesktopEvents {
  'update.state': RuntimeEvents['update.state'];
  'broker.setup': BrokerReport;
}

type EventMessage = {
  [Name in keyof DesktopEvents]: { type: 'event'; event: Name; data: DesktopEvents[Name] };
}[keyof DesktopEvents];

/** A runtime that starts later hears the last one of each event, and what the power comes from. */
export type LastingMessage = EventMessage | { type: 'power'; event: DesktopPowerEvent };

export type DesktopPowerEvent = PowerEvent | 'suspend' | 'lock' | 'ac' | 'battery';

/** What moves on the websites in the window: told while somebody hears it, and gone after that. */
export type SideMessage =
  { type: 'side-view'; update: JsonObject } | { type: 'pointer'; point: Omit<PointerPoint, 'at'> };

export type ShutdownReason = 'quit' | 'update';

export type ToRuntime =
  | RuntimeInit
  | { type: 'connect'; client: PortClient }
  | HostResult
  | LastingMessage
  | SideMessage
  | { type: 'shutdown'; reason: ShutdownReason };

/** What the runtime asks of the desktop process; the last ones `RuntimeHost` answers itself. */
export type HostOperation =
  | 'storage.ready'
  | 'encrypt'
  | 'decrypt'
  | 'keepAwake'
  | 'releaseAwake'
  | 'notify'
  | 'openExternal'
  | 'openPath'
  | 'idleSeconds'
  | 'setBadge'
  | 'displays'
  | 'screenshot'
  | 'agentWindow.want'
  | 'memory.info'
  | 'memory.relieve'
  | 'sideBrowser'
  | 'sideCast'
  | 'sideInput'
  | 'sideNav'
  | 'media.analyze'
  | 'media.audio'
  | 'media.image'
  | 'media.preview'
  | 'pdf.print'
  | 'company.open'
  | 'company.remove'
  | 'app.update'
  | 'app.install'
  | 'repair.fresh'
  | 'repair.bringBack'
  | 'repair.relaunch'
  | 'repair.downloads'
  | RuntimeOperation;

export type RuntimeOperation = 'runtime.restart' | 'runtime.booting' | 'runtime.waiting';

export interface HostRequest {
  type: 'host';
  id: number;
  op: string;
  args: JsonObject;
}

/** `repair`: in place of a company that does not start. */
export type FromRuntime = { type: 'ready'; token: string; protocol: number; repair?: boolean } | HostRequest;

/** Nothing for what is no such message. */
export function parseRuntimeMessage(message: unknown): FromRuntime | undefined {
  const { type, token, protocol, repair, id, op, args = {} } = asObject(message);
  if (type === 'ready' && typeof token === 'string' && typeof protocol === 'number') {
    return { type, token, protocol, repair: repair === true };
  }
  if (type !== 'host' || !Number.isSafeInteger(id) || typeof op !== 'string' || !isPlainObject(args)) return undefined;
  return { type, id: id as number, op, args };
}
