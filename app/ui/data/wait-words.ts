import { Lazy } from '../controls/lazy.tsx';

/** What is said of lines that wait. Few first screens need any of it. */
export const waitWords = new Lazy(() => import('../../../common/org/line-waits.ts'));
