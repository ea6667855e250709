import type { Method, Result } from '../../common/methods/methods.ts';

/** What a test's call gives. Its parameters stay untyped, since tests also send what must be refused. */
export type Answer<Name extends string> = Name extends Method ? Result<Name> : unknown;
