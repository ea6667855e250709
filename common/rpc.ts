import type { ErrorData } from './errors.ts';
import type { PersonRole } from './records/person.ts';
import { mebibyte } from './sizes.ts';

export interface RpcRequest {
  id: number;
  method: string;
  params?: unknown;
  /** Names one press for a call that makes something: sent again under the same id, it makes nothing twice. */
  once?: string;
  /** Asked by a page that an agent wrote, in the person's window: it has a script's rights. */
  page?: true;
}

export type RpcReply = RpcAnswer | { id: number; error: ErrorData };

interface RpcAnswer {
  id: number;
  result: unknown;
  /** For an agent or script: what of its parameters had no effect. */
  note?: string;
}

export const tooManyAtOnce: ErrorData = {
  code: 'rate_limited',
  message: 'Too many requests at once.',
  retryAfterMs: 1000,
};

export interface RpcEvent {
  event: string;
  data: unknown;
  /** For the pages that agents wrote. */
  page?: true;
}

export type RpcFrame = RpcReply | RpcEvent;

/** On this computer: the person's window, an agent that proved itself, or (with neither mark) a script. */
interface OwnerScope {
  kind: 'owner';
  person?: boolean;
  /** The desktop process's own client. It carries `person` too, or its calls would be checked like a script's. */
  main?: boolean;
  agentId?: string;
  /** The agent's turn that started the calling program, which may have ended since. */
  runId?: string;
  /** A browser on this computer that stays signed in. */
  deviceId?: string;
  /** It got its key with the address of this start. Whoever had the port before may have an older key. */
  sinceStart?: true;
  /** A page that an agent wrote, in the person's window. */
  page?: true;
}

/** A paired phone or browser of the owner, as its `Device` says; `secure` on this computer or over the tailnet. */
export interface DeviceScope {
  kind: 'device';
  deviceId: string;
  secure?: boolean;
}

/** A colleague on a device of theirs. */
export interface ColleagueScope {
  kind: 'person';
  personId: string;
  deviceId: string;
  tokenId?: string;
  role: PersonRole;
  secure?: boolean;
}

/** An outside agent admitted to one chat. */
export interface ExternalScope {
  kind: 'external';
  memberId: string;
  conversationId: string;
  tokenId: string;
}

/** Who is calling, as the transport has proven it. */
export type CallerScope = OwnerScope | DeviceScope | ColleagueScope | ExternalScope;

/** What a script writes counts as the owner's. */
export function writesAsOwner(scope: CallerScope): boolean {
  return scope.kind === 'device' || (scope.kind === 'owner' && !scope.agentId);
}

/** On this computer, but neither the person's window nor an agent that says who it is. */
export function isScript(scope: CallerScope): boolean {
  return scope.kind === 'owner' && !scope.person && !scope.agentId;
}

export function isTrustedScope(scope: CallerScope): boolean {
  return scope.kind === 'owner' || (scope.kind === 'device' && scope.secure === true);
}

/** The person's window on this computer, and no page in it that an agent wrote. */
export function isWindow(scope: CallerScope): boolean {
  return scope.kind === 'owner' && isOwnWindowOrDevice(scope) && !scope.page;
}

/** The owner in person: never an agent, a script, a colleague or an outside agent. */
export function isOwnWindowOrDevice(scope: CallerScope): boolean {
  return scope.kind === 'device' || (scope.kind === 'owner' && scope.person === true && !scope.agentId);
}

/** An agent, or a script on this computer that may be one's. */
export function isAgentOrScript(scope: CallerScope): boolean {
  return scope.kind === 'owner' && !isOwnWindowOrDevice(scope);
}

/** The agent behind a call with the launch token. It speaks as itself, never as the owner. */
export function callingAgentId(scope: CallerScope): string | undefined {
  return scope.kind === 'owner' ? scope.agentId : undefined;
}

/** The turn behind a call of an agent. */
export function callingRunId(scope: CallerScope): string | undefined {
  return scope.kind === 'owner' ? scope.runId : undefined;
}

/** A request over `/rpc`, and a frame over `/ws`. */
export const maxRequestBytes = 6 * mebibyte;
