// Runs in every frame that the app's page holds.
import { dropBrowserKeys } from './browser-keys.ts';

if (window !== top) dropBrowserKeys(true);
