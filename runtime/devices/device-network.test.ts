import { expect, onTestFinished, test, vi } from 'vitest';
import { useFakeTimers } from '../../tests/support/fake-timers.ts';
import { testServices } from '../../tests/support/test-services.ts';
import { CompanyKey } from './company/company-key.ts';
import { DeviceNetwork, watchNetwork } from './device-network.ts';

const never = () => new Promise<never>(() => {});

async function deviceNetwork() {
  const services = await testServices({}, { OSTREL_TEST_DATA: '1' });
  const network = new DeviceNetwork(services, () => 'lan', vi.fn());
  onTestFinished(() => network.stop());
  return { services, network };
}

test('a new company opens its door while its key is still being sealed', async () => {
  const { services, network } = await deviceNetwork();
  await network.start();
  services.host.encrypt = never;
  services.settings.update({ devices: { peerPort: 0 }, onboarding: { completed: true, step: 'done' } });
  await vi.waitFor(() => expect(network.listener.state().status).toBe('open'));
});

test('a keychain that does not answer holds nothing up', async () => {
  const { services, network } = await deviceNetwork();
  await new CompanyKey(services).makeInitial();
  services.host.decrypt = never;
  services.settings.update({ devices: { peerPort: 0 }, onboarding: { completed: true, step: 'done' } });
  await network.start();
  expect(network.listener.state().status).toBe('open');
});

test('the watch over the network goes on when the system names no addresses', () => {
  useFakeTimers();
  const read = vi.fn(() => '192.168.1.7');
  const onChange = vi.fn();
  onTestFinished(watchNetwork(onChange, read));
  read.mockImplementationOnce(() => {
    throw new Error('uv_interface_addresses');
  });
  vi.advanceTimersByTime(30_000);
  expect(onChange).not.toHaveBeenCalled();
  read.mockReturnValue('10.0.0.7');
  vi.advanceTimersByTime(15_000);
  expect(onChange).toHaveBeenCalledOnce();
});
