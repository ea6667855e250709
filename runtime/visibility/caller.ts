import { AsyncLocalStorage } from 'node:async_hooks';
import { type CallerScope, callingAgentId } from '../../common/rpc.ts';

interface Call {
  scope?: CallerScope;
  deviceId?: string;
}

const calls = new AsyncLocalStorage<Call>();

/** Runs a call so that everything below it can ask who is calling. */
export async function runAsCaller<T>(scope: CallerScope, work: () => T | Promise<T>): Promise<T> {
  return within({ scope, deviceId: 'deviceId' in scope ? scope.deviceId : undefined }, work);
}

/** Runs what follows from the records of another PC. It is no call, so nobody is calling. */
export function runForPc<T>(deviceId: string, work: () => T | Promise<T>): Promise<T> {
  return within({ deviceId }, work);
}

async function within<T>(call: Call, work: () => T | Promise<T>): Promise<T> {
  try {
    return await calls.run(call, work);
  } finally {
    // Timers armed by the call inherit its context: a turn that the person's line starts must not act as the person.
    call.scope = call.deviceId = undefined;
  }
}

/** The phone, browser or other PC from which this step comes. */
export function callingDeviceId(): string | undefined {
  return calls.getStore()?.deviceId;
}

/** The colleague whose call this is. */
export function callingPersonId(): string | undefined {
  const scope = callerScopeNow();
  return scope?.kind === 'person' ? scope.personId : undefined;
}

/** The agent whose `ot` makes this call. The methods for work act as the person all the same. */
export function agentNow(): string | undefined {
  const scope = callerScopeNow();
  return scope && callingAgentId(scope);
}

/** Nothing outside a remote call. */
export function callerScopeNow(): CallerScope | undefined {
  return calls.getStore()?.scope;
}
