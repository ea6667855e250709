import { closeSync, fsyncSync, openSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { systemClock } from '../common/time/clock.ts';
import { writeFileAtomic } from '../machine/files/write-file-atomic.ts';
import { EventBus } from '../runtime/storage/event-bus.ts';
import { SettingsStore } from '../runtime/storage/settings/settings-store.ts';
import { medianTime, report } from './measure.ts';
import { withFolder } from './with-runtime.ts';

const runs = 300;

export function run(): Promise<void> {
  return withFolder(async (dataDir) => {
    const store = new SettingsStore({ dataDir, bus: new EventBus(), clock: systemClock });
    const json = JSON.stringify(store.get());
    const text = readFileSync(join(dataDir, 'settings.json'), 'utf8');

    const plain = await medianTime(runs, () => writeSynced(join(dataDir, 'plain.json'), text));
    const atomic = await medianTime(runs, () => writeFileAtomic(join(dataDir, 'atomic.json'), text));
    const change = await medianTime(runs, (run) => store.update({ profile: { name: `Name ${run}` } }));
    const baseline = { label: 'a plain fsynced write of the same bytes', value: plain };
    report('ms', { label: 'one atomic write of settings.json', value: atomic }, baseline);
    report('ms', { label: 'one settings change: checked, rendered, saved, announced', value: change }, baseline);

    const read = await medianTime(runs, () => store.get());
    const parse = await medianTime(runs, () => JSON.parse(json));
    report('ms', { label: 'reading the settings', value: read }, { label: 'parsing them as JSON', value: parse });
  });
}

function writeSynced(path: string, text: string): void {
  const file = openSync(path, 'w');
  writeFileSync(file, text);
  fsyncSync(file);
  closeSync(file);
}
