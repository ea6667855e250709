import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Run } from '../../../common/records/run.ts';
import { RecentWarnings } from '../../../machine/log/recent-warnings.ts';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { BootState } from '../boot/boot-state.ts';
import { StatusWriter } from './status-writer.ts';

test('what can change a line asks for one write; a finished run and its own failure ask for none', async () => {
  const services = await testServices();
  services.status.stop();
  useFakeTimers();
  const warnings = new RecentWarnings();
  const writer = new StatusWriter(services, warnings);
  const write = vi.spyOn(writer, 'write');
  onTestFinished(() => writer.stop());
  const writesAfter = (cause: () => unknown) => {
    write.mockClear();
    cause();
    vi.advanceTimersByTime(10_000);
    return write.mock.calls.length;
  };
  const runEnds = (status: Run['status']) => () => services.bus.emit('run.upserted', { status } as Run);

  expect(writesAfter(() => writer.start())).toBe(1);
  expect(
    writesAfter(() => (['off', 'connecting'] as const).map((status) => services.bus.emit('relay.updated', { status }))),
  ).toBe(1);
  expect(readFileSync(join(services.paths.data, 'STATUS.md'), 'utf8')).toContain('waits – Meeting server: connecting');
  expect(writer.write()).toBe(false);
  expect([writesAfter(runEnds('done')), writesAfter(runEnds('failed'))]).toEqual([0, 1]);
  expect(writesAfter(() => warnings.add(0, 'warn', 'STATUS.md not written'))).toBe(0);
  expect(writesAfter(() => warnings.add(0, 'error', 'disk on fire'))).toBe(1);
  expect(writesAfter(() => [writer.later(), writer.stop(), runEnds('failed')()])).toBe(0);
});

test('a part that cannot be read has no line, and a failed write is only logged', async () => {
  const services = await testServices({ stt: { state: () => expect.unreachable() } });
  expect(services.status.text()).toContain('ok – Settings: settings.json applied');
  expect(services.status.text()).not.toMatch(/Start:|Voice:|Connectors:|Devices:|Meeting server:/);
  expect(services.status.line(() => 2 ** 40)).toMatch(/^System: needs you – Engines & accounts: no account connected/);

  services.status.stop();
  mkdirSync(join(services.paths.data, 'STATUS.md'));
  expect(services.status.write()).toBe(false);
  expect(services.log.problems()).toEqual(['STATUS.md not written']);
});

test('the file follows the record of the start without being told', async () => {
  const services = await testServices();
  const boot = new BootState(services.paths.data);
  const file = expect.poll(() => readFileSync(join(services.paths.data, 'STATUS.md'), 'utf8'), { timeout: 14_000 });
  boot.begin('1.0.0');
  await file.toContain('waits – Start: starting');
  boot.up();
  await file.toContain('ok – Start: up');
});
