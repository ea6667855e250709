import { lazyView } from '../lazy.tsx';

/** For the first screen, which opens no menu. A closed one fetches the code, so it is there before the first press. */
export const LazyMenu = lazyView(async () => (await import('./menu.tsx')).Menu);
