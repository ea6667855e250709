import type { Answer } from 'x11';
import type { Desk } from '../../../x11/desk.ts';

export type Extension = Record<string, (...args: unknown[]) => void>;

/** For what the screen's server offers beyond the usual. Fails where it doesn't. */
export async function askExtension<Value>(
  desk: Desk,
  name: string,
  request: string,
  ...args: unknown[]
): Promise<Value> {
  return askLoaded(await desk.ask<Extension>('require', name), request, ...args);
}

export function askLoaded<Value>(extension: Extension, request: string, ...args: unknown[]): Promise<Value> {
  return new Promise((resolve, reject) => {
    const answer: Answer<Value> = (error, value) => (error ? reject(error) : resolve(value));
    extension[request]?.(...args, answer);
  });
}
