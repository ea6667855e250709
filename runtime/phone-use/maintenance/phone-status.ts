import { firstChars } from '../../../common/text/cut-text.ts';
import type { PhoneCommands } from './maintenance.ts';

type Display = 'on' | 'off' | 'doze' | 'unknown';

const displayWords: Record<string, Display> = {
  ON: 'on',
  ON_SUSPEND: 'on',
  OFF: 'off',
  DOZE: 'doze',
  DOZE_SUSPEND: 'doze',
};
const powerWords: Record<string, Display> = { Awake: 'on', Dreaming: 'on', Asleep: 'off', Dozing: 'doze' };

export async function readPhoneStatus({ shell, device }: PhoneCommands): Promise<object> {
  const display = displayState(await shell('dumpsys display', { maxBytes: 1024 * 1024 }));
  const [, awake = ''] = /mWakefulness=(Awake|Asleep|Dreaming|Dozing)\b/.exec(await shell('dumpsys power')) ?? [];
  const battery = await shell('dumpsys battery');
  const version = await property(shell, 'ro.build.version.release', 80);
  const model = (await property(shell, 'ro.product.model', 120)) || device.model;
  return {
    ...display,
    power: powerWords[awake] ?? 'unknown',
    batteryPercent: batteryPercent(battery),
    androidVersion: version || null,
    model: model ?? null,
  };
}

/** What Android reports of the phone's own screen, where all parts of the report agree. */
export function displayState(dump: string): { display: Display; displaySource?: string } {
  const blocks = [...dump.matchAll(/DisplayDeviceInfo\{.*?\}/g)]
    .map(([block]) => block)
    .filter((block) => /type (?:INTERNAL|BUILT_IN)\b/.test(block))
    .map((block) => (/\bcommittedState (\w+)/.exec(block) ?? /\bstate (\w+)/.exec(block))?.[1]);
  const words = blocks.length > 0 ? blocks : [...dump.matchAll(/Display Power: state=(\w+)/g)].map(([, word]) => word);
  const [display = 'unknown', ...others] = new Set(words.map((word = '') => displayWords[word] ?? 'unknown'));
  if (others.length > 0 || display === 'unknown') return { display: 'unknown' };
  return { display, displaySource: blocks.length > 0 ? 'built-in display device' : 'Display Power' };
}

export function batteryPercent(dump: string): number | null {
  const [level, scale] = ['level', 'scale'].map((name) => {
    const [, digits] = new RegExp(`^\\s*${name}: (\\d+)`, 'm').exec(dump) ?? [];
    return digits === undefined ? undefined : Number(digits);
  });
  return level !== undefined && scale && level <= scale ? Math.round((level / scale) * 100) : null;
}

async function property(shell: PhoneCommands['shell'], name: string, max: number): Promise<string> {
  return firstChars((await shell(`getprop ${name}`)).trim(), max);
}
