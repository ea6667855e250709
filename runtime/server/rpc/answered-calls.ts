import { isId } from '../../../common/ids.ts';
import { makingMethods, secretMakingMethods } from '../../../common/methods/making-methods.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import type { RpcContext } from './rpc-context.ts';

const namespace = 'answered_calls';

/** What calls that make something have answered. Sent again under its id, such a call gives that and makes nothing. */
export class AnsweredCalls {
  readonly #running = new Map<string, Promise<unknown>>();

  constructor(private readonly services: Pick<Services, 'kv' | 'clock'>) {}

  /** Nothing for a call without such an id, or one that may be carried out again. */
  named(scope: CallerScope, method: unknown, once: unknown): RpcContext['onlyOnce'] {
    if (typeof method !== 'string' || !isId(once, 'once')) return undefined;
    if (!makingMethods.has(method) && !secretMakingMethods.has(method)) return undefined;
    return (work) => this.#run(JSON.stringify([callerId(scope), method, once]), work);
  }

  #run(key: string, work: () => Promise<unknown>): Promise<unknown> {
    const stored = this.services.kv.get<{ result: unknown }>(namespace, key);
    if (stored) return Promise.resolve(stored.result);
    const running = this.#running.get(key) ?? this.#runOnce(key, work);
    this.#running.set(key, running);
    return running;
  }

  async #runOnce(key: string, work: () => Promise<unknown>): Promise<unknown> {
    const { kv, clock } = this.services;
    try {
      const result = (await work()) ?? null;
      kv.deleteOlder(namespace, clock.now() - dayMs);
      kv.set(namespace, key, { result }, clock.now());
      return result;
    } finally {
      this.#running.delete(key);
    }
  }
}

export function callerId(scope: CallerScope): string {
  if (scope.kind === 'device') return scope.deviceId;
  if (scope.kind === 'person') return scope.personId;
  if (scope.kind === 'external') return scope.memberId;
  return scope.agentId ?? '';
}
