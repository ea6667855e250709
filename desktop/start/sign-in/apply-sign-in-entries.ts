import { errorText } from '../../../common/errors.ts';
import { words } from '../launch/launch-words.ts';
import { applyAutostart } from './desktop-entry.ts';
import type { LauncherContext } from './launcher-context.ts';
import { applyLaunchAgent } from './mac-launch-agent.ts';
import { applySystemdTimer } from './systemd-timer.ts';
import { applyWindowsTask } from './windows-task.ts';

type Step = [name: string, apply: (on: boolean, context: LauncherContext) => Promise<void>];

const steps: Partial<Record<NodeJS.Platform, Step[]>> = {
  win32: [['task', applyWindowsTask]],
  darwin: [
    ['login item', applyLoginItem],
    ['launch agent', applyLaunchAgent],
  ],
  linux: [
    ['login item', applyAutostart],
    ['timer', applySystemdTimer],
  ],
};

/** Has the system start the company when the person signs in, or no longer. An app that runs from its sources stays out. */
export async function applySignInEntries(on: boolean, context: LauncherContext): Promise<void> {
  if (!context.packaged || context.testMode) return;
  for (const [name, apply] of steps[context.platform] ?? []) {
    try {
      await apply(on, context);
    } catch (error) {
      context.log(`launcher ${name} not updated: ${errorText(error)}`);
    }
  }
}

/** On macOS the app has one such item, which opens the first company. The others have their launch agents. */
async function applyLoginItem(on: boolean, { loginItem, company }: LauncherContext): Promise<void> {
  if (!loginItem || company !== null || (await loginItem.isOn()) === on) return;
  await loginItem.set(on, [words.background, words.launcher]);
}
