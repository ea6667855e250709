import { createContext, type FunctionComponent } from 'preact';
import type { RunEntry } from './run-steps.ts';

/** Draws the calls by which an agent split its work. Without one they show as any other tool call. */
export const splitCallContext = createContext<FunctionComponent<{ entry: RunEntry; live: boolean }> | undefined>(
  undefined,
);
