import { isIPv4, isIPv6 } from 'node:net';
import { errorText, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Adb, AdbOptions } from './adb.ts';
import type { AdbDevices } from './adb-devices.ts';

const label = /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/i;

/** A phone nearby that waits for a code, or that this PC knows already. */
export interface NearbyPhone {
  name: string;
  service: 'pairing' | 'connect';
  address: string;
}

interface Paired {
  paired: string;
  connected?: string;
  connectError?: string;
}

const services: Record<string, NearbyPhone['service']> = {
  '_adb-tls-pairing._tcp': 'pairing',
  '_adb-tls-connect._tcp': 'connect',
  '_adb._tcp': 'connect',
};
const unreachable =
  /refused|timed out|unreachable|no route|cannot connect|failed to connect|unable to connect|1006[01]/i;
const noPortText =
  'The phone did not announce its connect port. Use the IP address and port shown under Wireless debugging.';

/** Phones on wireless debugging: they show a code once, and then take this PC. */
export class WirelessPhones {
  constructor(
    private readonly adb: Adb,
    private readonly devices: AdbDevices,
  ) {}

  async pairAndConnect(request: { address: string; code: string; connect?: string }): Promise<Paired> {
    const given = request.connect ? readPhoneAddress(request.connect).address : undefined;
    const { host, address } = readPhoneAddress(request.address);
    await this.#pair(address, request.code);
    const found = (service: NearbyPhone) =>
      service.service === 'connect' && phoneAddressIn(service.address)?.host === host;
    const connect = given ?? (await this.discover().catch(() => [])).find(found)?.address;
    if (!connect) return { paired: address, connectError: noPortText };
    try {
      return { paired: address, connected: (await this.connect(connect)).address };
    } catch (error) {
      return { paired: address, connectError: errorText(error) };
    }
  }

  async connect(text: string): Promise<{ address: string; already: boolean }> {
    const { address } = readPhoneAddress(text);
    const output = await this.#output(['connect', address], { timeoutMs: 20 * secondMs });
    const already = /already connected to/i.test(output);
    if (already || /^\s*connected to /im.test(output)) {
      this.devices.joined(address);
      return { address, already };
    }
    if (/authenticate|unauthorized/i.test(output)) {
      throwUnavailable(
        `The phone at ${address} did not accept this PC. Pair it first with the code from "Pair device with pairing code".`,
      );
    }
    if (unreachable.test(output)) {
      throwUnavailable(
        `Could not connect to ${address}. Wireless debugging ports change after a restart – use the IP address and port shown under Wireless debugging on the phone.`,
      );
    }
    if (/failed to resolve|unknown host|no such host/i.test(output)) {
      throwUnavailable(
        `Could not reach the phone at ${address}. Check that it is on the same network or tailnet as this PC and that wireless debugging is on.`,
      );
    }
    throwUnavailable(`Could not connect to ${address}${lastLine(output)}.`);
  }

  async disconnect(text: string): Promise<{ serial: string; was: boolean }> {
    const named = text.trim();
    const isAnnounced = /^adb-[a-z\d-]{1,100}\._adb-tls-connect\._tcp\.?$/i.test(named);
    const serial = isAnnounced ? named : phoneAddressIn(named)?.address;
    if (!serial) {
      throwBadRequest('Only phones on wireless debugging can be disconnected here (unplug a USB cable instead).');
    }
    const output = await this.#output(['disconnect', serial], { timeoutMs: 15 * secondMs });
    const wasNot = /no such device|not connected/i.test(output);
    if (!wasNot && !/disconnected/i.test(output))
      throwUnavailable(`Could not disconnect ${serial}${lastLine(output)}.`);
    this.devices.left(serial);
    return { serial, was: !wasNot };
  }

  /** Nothing from an adb that does not look for phones. */
  async discover(): Promise<NearbyPhone[]> {
    const options = { timeoutMs: 10 * secondMs, allowFailure: true };
    const { code, stdout } = await this.adb.run(['mdns', 'services'], options);
    const found = new Map<string, NearbyPhone>();
    for (const line of code === 0 ? stdout.split(/\r?\n/) : []) {
      const [name = '', type = '', ...rest] = line.trim().split(/\s+/);
      const service = services[type.replace(/\.$/, '')];
      const address = phoneAddressIn(rest.at(-1) ?? '')?.address;
      if (!service || !address || !/^[\w.-]{1,120}$/.test(name)) continue;
      if (!found.has(`${service} ${address}`)) found.set(`${service} ${address}`, { name, service, address });
    }
    return [...found.values()];
  }

  async #pair(address: string, text: string): Promise<void> {
    const code = text.replace(/[\s-]/g, '');
    if (!/^\d{6}$/.test(code)) {
      throwBadRequest('The pairing code has 6 digits (shown in "Pair device with pairing code" on the phone).');
    }
    // Without it, adb asks for the code: as an argument, every program on this PC could read it.
    const input = `${code}\n`;
    const said = await this.#output(['pair', address], { timeoutMs: 30 * secondMs, input });
    const output = said.replaceAll(code, '••••••');
    if (/successfully paired/i.test(output)) return;
    if (/unknown command/i.test(output)) {
      throwUnavailable(
        'The adb on this PC is too old to pair phones: it needs Android SDK Platform-Tools 30 or newer. Nothing was paired.',
      );
    }
    if (/wrong password|incorrect|protocol fault/i.test(output)) {
      throwBadRequest(
        'The phone did not accept the pairing code. Codes work only while "Pair device with pairing code" is open on the phone – open it again and use the new code and port.',
      );
    }
    if (/unable to start pairing/i.test(output) || unreachable.test(output)) {
      throwUnavailable(
        `Could not reach the pairing dialog at ${address}. Use the IP address and port shown in "Pair device with pairing code" (not the one under Wireless debugging), and keep the dialog open.`,
      );
    }
    throwUnavailable(`Pairing with ${address} did not complete${lastLine(output)}.`);
  }

  /** These commands call a failure a success as often as not: only their words tell. */
  async #output(args: readonly string[], options: AdbOptions): Promise<string> {
    const { stdout, stderr } = await this.adb.run(args, { ...options, allowFailure: true });
    return `${stdout}\n${stderr}`;
  }
}

function lastLine(output: string): string {
  const line = output.trim().split(/\r?\n/).at(-1)?.trim().replace(/\.$/, '');
  return line ? `: ${firstChars(line, 200)}` : '';
}

interface PhoneAddress {
  host: string;
  /** "host:port", or "[host]:port". */
  address: string;
}

/** Nothing for a text that is no address with a port. */
function phoneAddressIn(text: string): PhoneAddress | undefined {
  const [, six, plain, digits] = /^(?:\[([\da-f:.]{2,45})\]|([^:\s]{1,253})):(\d{1,5})$/i.exec(text.trim()) ?? [];
  const port = Number(digits);
  if (!(port >= 1 && port <= 65_535)) return undefined;
  if (six) return isIPv6(six) ? { host: six, address: `[${six}]:${port}` } : undefined;
  return plain && isHost(plain) ? { host: plain, address: `${plain}:${port}` } : undefined;
}

function readPhoneAddress(text: string): PhoneAddress {
  return (
    phoneAddressIn(text) ?? throwBadRequest('Give the IP address and port shown on the phone, like 192.168.1.20:37099.')
  );
}

function isHost(text: string): boolean {
  return /^[\d.]+$/.test(text) ? isIPv4(text) : text.split('.').every((part) => label.test(part));
}
