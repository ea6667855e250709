import type { ReadOf, SentOf } from '../fields/fields.ts';
import type { pageMethods } from './pages.ts';
import type { securityMethods } from './security.ts';

/** Every family of remote methods. Each has a registrar in `runtime/rpc/registrars.ts`, or the types don't check. */
// biome-ignore format: one family a line
export type Methods =
  & typeof securityMethods
  & typeof pageMethods;

export type Method = keyof Methods;

/** What a caller sends. */
export type Sent<Name extends Method> = SentOf<Methods[Name]['fields']>;

/** What the handler reads. */
export type ParamsOf<Name extends Method> = ReadOf<Methods[Name]['fields']>;

export type Result<Name extends Method> = Required<Methods[Name]>['result'];

/** The parameters of a call, which may be left out where every field may. */
export type CallArguments<Name extends Method> =
  Record<never, never> extends Sent<Name> ? [params?: Sent<Name>] : [params: Sent<Name>];
