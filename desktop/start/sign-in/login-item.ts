import { words } from '../launch/launch-words.ts';
import type { LauncherContext } from './launcher-context.ts';

/** On macOS the app has one such item, which opens the first company. The others have their launch agents. */
export async function applyLoginItem(on: boolean, { loginItem, company }: LauncherContext): Promise<void> {
  if (!loginItem || company !== null || (await loginItem.isOn()) === on) return;
  await loginItem.set(on, [words.background, words.launcher]);
}
