import { expect, test } from 'vitest';
import { FakeHost } from '../../../fakes/fake-host.ts';
import { ProcessList, RamProbe, readProcessMemory } from './build-ram-gate.ts';
import { programText } from './ram-report.ts';

const macOutputs = {
  '/usr/bin/vm_stat': `Mach Virtual Memory Statistics: (page size of 1000 bytes)
Pages free:           1.
Pages active:      4000.
Pages inactive:      20.
Pages speculative:  300.`,
  '/usr/sbin/sysctl': '4\n',
};

test.each<[NodeJS.Platform, Record<string, string>, object]>([
  ['linux', { '/proc/pressure/memory': 'some avg10=50.00\nfull avg10=9.99 avg60=20' }, { free: 7, pressured: false }],
  ['linux', { '/proc/pressure/memory': 'some avg10=50.00\nfull avg10=10.00 avg60=0' }, { free: 7, pressured: true }],
  ['darwin', macOutputs, { free: 321_000, pressured: true }],
  ['darwin', {}, { free: 7, pressured: false }],
  ['win32', {}, { free: 7, pressured: false, commit: 12_000_000 * 1024, commitLimit: 24_000_000 * 1024 }],
])('memory on %s', async (platform, outputs, reading) => {
  const output = (name: string) => outputs[name] ?? expect.unreachable();
  const { memory } = new FakeHost({ dataDir: '', resourcesDir: '' });
  const probe = new RamProbe(() => 0, memory, { platform, freeBytes: () => 7, readFile: output, run: output });
  await expect.poll(() => probe.read()).toEqual(reading);
});

test.each<[NodeJS.Platform, string[]]>([
  ['darwin', ['524288 /Apps/Big App', ' 524288 /Apps/Big App', '2097152 Game', '9000000 /x/Tamsel Helper', '9 small']],
  [
    'win32',
    [
      '"Big App.exe","1","Console","1","1,048,576 K"',
      '"Game.exe","2","Console","1","2.097.152 K"',
      '"MsMpEng.exe","3","Services","0","9,000,000 K"',
    ],
  ],
])('the biggest other programs on %s', async (platform, lines) => {
  const read = () => readProcessMemory(platform, async () => lines.join('\r\n'));
  const programs = new ProcessList(read, () => 0);
  await expect.poll(() => programs.list()?.map(programText)).toEqual(['Game (2.0 GB)', 'Big App (1.0 GB)']);
});
