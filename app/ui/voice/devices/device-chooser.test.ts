import { expect, test } from 'vitest';
import { type DeviceChoice, DeviceChooser } from './device-chooser.ts';
import type { DeviceKind } from './recording-kind.ts';

function chooser(kind: DeviceKind) {
  const mediaDevices = Object.assign(new EventTarget(), {
    list: [] as MediaDeviceInfo[],
    enumerateDevices: async () => mediaDevices.list,
  });
  const changes: [choice: DeviceChoice, switched: boolean][] = [];
  const onChange = (...change: [DeviceChoice, boolean]) => changes.push(change);
  const platformKind = kind === 'audio' ? 'audioinput' : 'videoinput';
  return {
    devices: new DeviceChooser(kind, { mediaDevices, onChange }),
    changes,
    plug(...ids: string[]): void {
      mediaDevices.list = ids.map((id) => {
        const [deviceId = '', groupId = id] = id.split('@');
        return { deviceId, groupId, kind: platformKind, label: '', toJSON: () => ({}) };
      });
      mediaDevices.dispatchEvent(new Event('devicechange'));
    },
  };
}

test('a microphone that goes leaves the choice to the system', async () => {
  const { devices, changes, plug } = chooser('audio');
  plug('default@b', 'communications@b', 'a@a', 'b@b');
  await devices.refresh('default');
  expect(devices.choice.devices.map(({ label }) => label)).toEqual(['Microphone 1', 'Microphone 2']);
  expect(changes).toMatchObject([[{ selected: 'b' }, false]]);
  devices.choose('default');
  devices.choose('a');
  expect(devices.wanted).toBe('a');
  plug('b@b');
  await expect.poll(() => changes.at(-1)).toEqual([{ devices: [{ id: 'b', label: 'Microphone 1' }] }, true]);
});

test('a camera that is plugged in is taken, but not while another one records', async () => {
  const { devices, changes, plug } = chooser('video');
  plug('a');
  await devices.refresh('a');
  plug('a', 'b');
  await expect.poll(() => changes.at(-1)).toMatchObject([{ selected: 'b', added: 'b' }, true]);
  devices.pause();
  plug('a', 'b', 'c');
  await new Promise((done) => setTimeout(done));
  expect(devices.wanted).toBe('b');
});
