import { expect, onTestFinished, test } from 'vitest';
import { openLinuxServices } from '../../../desktop/platform/linux/services/linux-services.ts';
import { playSession } from './play-session.ts';

const login = ['org.freedesktop.login1', '/org/freedesktop/login1'];
const manager = 'org.freedesktop.login1.Manager';

test('sleep, lock, battery and shutdown are heard, and the PC is kept awake', async () => {
  const session = await playSession();
  const { env, start, run } = session;
  // One bus plays both, since nothing here may touch the system's own.
  env.DBUS_SYSTEM_BUS_ADDRESS = env.DBUS_SESSION_BUS_ADDRESS;
  const call = (to: string[], method: string, ...args: string[]) =>
    run('gdbus', 'call', '--session', '--dest', to[0]!, '--object-path', to[1]!, '--method', method, ...args);
  const emit = (signal: string, on: boolean) =>
    call(login, 'org.freedesktop.DBus.Mock.EmitSignal', manager, signal, 'b', `[<${on}>]`);
  for (const template of ['logind', 'upower']) start('/usr/bin/python3', '-m', 'dbusmock', '--template', template);
  const battery = ['org.freedesktop.UPower', '/org/freedesktop/UPower'];
  await expect.poll(() => call(login, `${manager}.CanSuspend`)).toContain('yes');
  await expect.poll(() => call(battery, 'org.freedesktop.UPower.GetCriticalAction')).toContain('Sleep');
  await call(login, 'org.freedesktop.DBus.Mock.AddSession', 'auto', 'seat0', '500', 'me', 'true');

  const setBattery = (on: boolean) =>
    call(battery, 'org.freedesktop.DBus.Properties.Set', 'org.freedesktop.UPower', 'OnBattery', `<${on}>`);
  await setBattery(true);

  const services = await openLinuxServices({ env, icon: '', log: () => {} });
  onTestFinished(() => services.close());
  const heard: string[] = [];
  services.power.onEvent((event) => heard.push(event));
  await expect.poll(() => heard).toEqual(['battery']);
  const daemon = ['org.freedesktop.DBus', '/org/freedesktop/DBus'];
  const everybody = (await call(daemon, 'org.freedesktop.DBus.ListNames')).match(/:[\d.]+/g) ?? [];
  const lie = ['--object-path', login[1]!, '--signal', `${manager}.PrepareForShutdown`, 'true'];
  for (const name of everybody) await run('gdbus', 'emit', '--session', '--dest', name, ...lie);
  await emit('PrepareForSleep', true);
  await emit('PrepareForSleep', false);
  const lock = ['org.freedesktop.login1', '/org/freedesktop/login1/session/auto'];
  await call(lock, 'org.freedesktop.login1.Session.SetLockedHint', 'true');
  await call(lock, 'org.freedesktop.login1.Session.SetLockedHint', 'false');
  await setBattery(false);
  await setBattery(true);
  await emit('PrepareForShutdown', true);
  const told = ['suspend', 'resume', 'lock', 'unlock', 'ac', 'battery', 'shutdown'];
  await expect.poll(() => heard).toEqual(['battery', ...told]);

  const holds = () => call(login, `${manager}.ListInhibitors`);
  const release = services.power.keepAwake!('An agent is working');
  await expect.poll(holds).toContain("'sleep:idle', 'Tamsel', 'An agent is working', 'block'");
  release();
  await expect.poll(holds).not.toContain('Tamsel');
});
