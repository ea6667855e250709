import { is } from '../../../common/fields/is.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { textResult } from '../../tools/tool-result.ts';
import { adbInstall } from '../adb/adb.ts';
import { isReady } from '../adb/adb-devices.ts';
import type { NearbyPhone } from '../adb/wireless.ts';
import { appTransport } from '../app/phone-app-driver.ts';
import type { PhoneDevice } from '../phone-records.ts';
import type { PhoneUse } from '../phone-use.ts';
import { ofPhone, pcOf, phoneEffect } from './tool-parts.ts';

const noPhone = `No phone is connected: the Tamsel app on the person's phone is not connected to this PC right now, and adb is not installed here (skill phone-access for the app; skill phone-adb: ${adbInstall}).`;
const noneListed =
  "No phone is connected. The person's phone joins with the Tamsel app (skill phone-access); another one with wireless debugging (skill phone-adb, then phone.pair).";

const noAdb = 'adb is not installed on this PC, so phones without the Tamsel app are missing here (skill phone-adb).';

function addressField(about = 'host:port shown on the phone.') {
  return is.text(260).schema({ minLength: 3 }).about(about);
}

export const listPhonesTool = defineTool({
  name: 'phone.devices',
  description:
    "Lists the Android phones I can use from this PC, with their state. The person's phone with the Tamsel app, phones over ADB, and phones nearby offering pairing.",
  fields: {},
  ...ofPhone,
  does: 'reads',
  shows: 'inside',
  describe: (_, context) => phoneEffect('List connected phones', context, true),
  async run(_, { services: { phoneUse } }) {
    if (!(await phoneUse.available())) return textResult(noPhone);
    const devices = await phoneUse.devices();
    const found = await phoneUse.wireless.discover().catch(() => []);
    const nearby = found.filter((phone) => phone.service === 'pairing' || !isConnected(phone, devices));
    const hasAdb = await phoneUse.adb.available().catch(() => false);
    const unlisted = hasAdb ? unlistedText(phoneUse) : noAdb;
    if (devices.length + nearby.length === 0) return textResult(unlistedText(phoneUse) ?? noneListed);
    const lines = [
      ...(devices.length > 0 ? devices.map(deviceLine) : ['No phone is connected.']),
      ...(unlisted ? [unlisted] : []),
      ...(nearby.length > 0 ? ['Nearby:', ...nearby.map(nearbyLine)] : []),
    ];
    return { ...textResult(lines.join('\n')), structured: { devices, nearby } };
  },
});

export const pairPhoneTool = defineTool({
  name: 'phone.pair',
  description: 'Pairs an Android phone over wireless debugging with its pairing code, then connects.',
  fields: {
    address: addressField('host:port from the pairing dialog.'),
    code: is.text(20).schema({ minLength: 6 }),
    connect: addressField('host:port under Wireless debugging; default found nearby.').maybe(),
  },
  ...ofPhone,
  does: 'sends',
  shows: 'inside',
  hideArgs: ['code'],
  describe: ({ address }, context) =>
    phoneEffect(`Pair the Android phone at ${address} with ${pcOf(context.deviceId)}`, context),
  async run(request, { services: { phoneUse }, status }) {
    status('pairing the phone');
    const {
      paired,
      connected,
      connectError = 'no connect port known',
    } = await phoneUse.wireless.pairAndConnect(request);
    return connected
      ? `Paired with ${paired} and connected to ${connected}. phone.devices shows the phone as "device" once it is ready.`
      : `Paired with ${paired}, not connected yet: ${connectError} Then call phone.connect.`;
  },
});

export const connectPhoneTool = defineTool({
  name: 'phone.connect',
  description:
    'Connects to an already paired phone over wireless debugging. Its address under Wireless debugging changes after a restart.',
  fields: { address: addressField() },
  ...ofPhone,
  does: 'sends',
  shows: 'inside',
  describe: ({ address }, context) =>
    phoneEffect(`Connect to the Android phone at ${address} from ${pcOf(context.deviceId)}`, context),
  async run(request, { services: { phoneUse }, status }) {
    status('connecting to the phone');
    const { address, already } = await phoneUse.wireless.connect(request.address);
    const device = (await phoneUse.devices().catch(() => [])).find(({ serial }) => serial === address);
    const state = device ? ` (state: ${device.state})` : '';
    return `${already ? 'Already connected' : 'Connected'} to ${address}${state}.${device ? nextStep(device) : ''}`;
  },
});

export const disconnectPhoneTool = defineTool({
  name: 'phone.disconnect',
  description: 'Disconnects a phone on wireless debugging.',
  fields: { serial: is.text(120).schema({ minLength: 3 }).about('From phone.devices.') },
  ...ofPhone,
  does: 'sends',
  shows: 'inside',
  describe: ({ serial }, context) =>
    phoneEffect(`Disconnect the Android phone ${serial} from ${pcOf(context.deviceId)}`, context, true),
  async run(request, { services: { phoneUse } }) {
    const { serial, was } = await phoneUse.wireless.disconnect(request.serial);
    const listed = await phoneUse.devices().catch(() => []);
    const turnOff = 'The person can turn wireless debugging off on the phone.';
    if (listed.some((device) => undotted(device.serial) === undotted(serial))) {
      return `${serial} is still connected (adb did not disconnect it). ${turnOff}`;
    }
    const unlisted = unlistedText(phoneUse);
    if (unlisted) return `Whether ${serial} is disconnected is not known. ${unlisted}`;
    return was ? `Disconnected ${serial}. ${turnOff}` : `${serial} was not connected.`;
  },
});

function unlistedText({ cabled }: Pick<PhoneUse, 'cabled'>): string | undefined {
  const { problem } = cabled.devices;
  return problem && `adb could not list its phones, so some may be missing here: ${problem}`;
}

function deviceLine({ serial, name, state, transport, model }: PhoneDevice): string {
  const kind = transport === appTransport ? 'Tamsel app' : 'ADB';
  return `- ${[serial, name, state, kind, model].filter(Boolean).join(' · ')}`;
}

function nearbyLine({ service, address }: NearbyPhone): string {
  const what =
    service === 'pairing'
      ? 'pairing dialog open (phone.pair with the code shown there)'
      : 'paired phone ready to connect (phone.connect)';
  return `- ${address} · ${what}`;
}

function isConnected({ name, address }: NearbyPhone, devices: readonly PhoneDevice[]): boolean {
  const own = [address, `${name}._adb-tls-connect._tcp`];
  return devices.some(({ serial }) => own.includes(undotted(serial)));
}

function nextStep(device: PhoneDevice): string {
  if (device.state === 'unauthorized') return ' The phone waits for the person to unlock it and allow this PC.';
  return isReady(device) ? '' : ' Reconnect or pair again.';
}

function undotted(serial: string): string {
  return serial.replace(/\.$/, '');
}
