import { AsyncLocalStorage } from 'node:async_hooks';
import type { CallerScope } from '../../common/rpc.ts';

const calls = new AsyncLocalStorage<{ scope?: CallerScope }>();

/** Runs a call so that everything below it can ask who is calling. */
export async function runAsCaller<T>(scope: CallerScope, work: () => T | Promise<T>): Promise<T> {
  const call: { scope?: CallerScope } = { scope };
  try {
    return await calls.run(call, work);
  } finally {
    // Timers armed by the call inherit its context: a turn that the person's line starts must not act as the person.
    call.scope = undefined;
  }
}

/** The colleague whose call this is. */
export function callingPersonId(): string | undefined {
  const scope = callerScopeNow();
  return scope?.kind === 'person' ? scope.personId : undefined;
}

/** Nothing outside a remote call. */
export function callerScopeNow(): CallerScope | undefined {
  return calls.getStore()?.scope;
}
