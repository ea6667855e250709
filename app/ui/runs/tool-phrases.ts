import { Lazy } from '../controls/lazy.tsx';

/** The words for tool calls, where the first screen seldom needs any. */
export const toolPhrases = new Lazy(() => import('./tool-step-phrase.ts'));
