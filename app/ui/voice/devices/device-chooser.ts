import { readLocal, writeLocal } from '../../foundation/storage/local-store.ts';
import type { DeviceKind } from './recording-kind.ts';

export interface Device {
  id: string;
  label: string;
}

export interface DeviceChoice {
  devices: readonly Device[];
  selected?: string;
  /** A camera that was just plugged in, and selected for that. */
  added?: string;
}

interface ChooserOptions {
  mediaDevices?: Pick<MediaDevices, 'enumerateDevices' | 'addEventListener' | 'removeEventListener'>;
  /** Start with the device of last time. */
  remembered?: boolean;
  /** Tells the desktop app that the page is about to ask for these kinds. */
  arm?(kinds: DeviceKind[]): unknown;
  /** `switched`: what the person sees or records comes from another device than before. */
  onChange?(choice: DeviceChoice, switched: boolean): void;
}

const kinds = { audio: 'audioinput', video: 'videoinput' } as const;
const names = { audio: 'Microphone', video: 'Camera' };
/** They stand for one of the others. */
const isVirtual = (id: string) => id === 'default' || id === 'communications';

export function rememberedDevice(kind: DeviceKind): string | undefined {
  return readLocal(`ot.recorder.device.${kind}`) || undefined;
}

/** The microphones or cameras of this device, and the one that the person wants, remembered for the next time. */
export class DeviceChooser {
  choice: DeviceChoice = { devices: [] };
  #found: readonly MediaDeviceInfo[] = [];
  #lastListing = 0;
  /** Counts what ends a refresh that is under way. */
  #turn = 0;
  #watching = false;
  #disposed = false;

  constructor(
    readonly kind: DeviceKind,
    private readonly options: ChooserOptions,
  ) {}

  get wanted(): string | undefined {
    const { remembered = true } = this.options;
    return this.choice.selected ?? (remembered ? rememberedDevice(this.kind) : undefined);
  }

  /** Call it with the device that the open stream uses: only now does the browser tell the devices' names. */
  async refresh(used?: string): Promise<void> {
    const turn = ++this.#turn;
    const devices = await this.#list();
    if (!devices?.length || turn !== this.#turn) return;
    this.#watch(true);
    this.#take(devices, this.#realDevice(used), false);
  }

  pause(): void {
    this.#turn++;
    this.#watch(false);
  }

  choose(id: string): void {
    if (!this.choice.devices.some((device) => device.id === id)) return;
    this.#remember(id);
    this.#set({ devices: this.choice.devices, selected: id }, false);
  }

  dispose(): void {
    this.pause();
    this.#disposed = true;
  }

  readonly #onDeviceChange = async (): Promise<void> => {
    const turn = this.#turn;
    let devices = await this.#list();
    if (devices?.length === 0 && this.options.arm) {
      await Promise.resolve()
        .then(() => this.options.arm?.([this.kind]))
        .catch(() => {});
      devices = await this.#list();
    }
    if (devices?.length && turn === this.#turn) this.#take(devices, this.choice.selected, true);
  };

  /** Nothing when a newer list was asked for meanwhile. */
  async #list(): Promise<Device[] | undefined> {
    const listing = ++this.#lastListing;
    const all = (await this.options.mediaDevices?.enumerateDevices().catch(() => [])) ?? [];
    if (listing !== this.#lastListing || this.#disposed) return undefined;
    this.#found = all.filter(({ kind }) => kind === kinds[this.kind]);
    return this.#found
      .filter(({ deviceId }) => deviceId && !isVirtual(deviceId))
      .map(({ deviceId, label }, index) => ({ id: deviceId, label: label || `${names[this.kind]} ${index + 1}` }));
  }

  #realDevice(id: string | undefined): string | undefined {
    if (!id || !isVirtual(id)) return id;
    const group = this.#found.find(({ deviceId }) => deviceId === id)?.groupId;
    return this.#found.find(({ deviceId, groupId }) => groupId === group && !isVirtual(deviceId))?.deviceId;
  }

  #take(devices: Device[], preferred: string | undefined, maySwitch: boolean): void {
    const { devices: before, selected, added } = this.choice;
    const isListed = (id: string | undefined) => devices.some((device) => device.id === id);
    const fresh = devices.findLast(({ id }) => before.every((old) => old.id !== id));
    if (this.kind === 'video' && before.length > 0 && fresh) {
      this.#remember(fresh.id);
      this.#set({ devices, selected: fresh.id, added: fresh.id }, fresh.id !== preferred);
      return;
    }
    const next = [preferred, selected].find(isListed);
    this.#set({ devices, selected: next, added: isListed(added) ? added : undefined }, maySwitch && next !== selected);
  }

  #set(choice: DeviceChoice, switched: boolean): void {
    this.choice = choice;
    this.options.onChange?.(choice, switched);
  }

  #remember(id: string): void {
    writeLocal(`ot.recorder.device.${this.kind}`, id);
  }

  #watch(on: boolean): void {
    if (on === this.#watching) return;
    this.#watching = on;
    if (on) this.options.mediaDevices?.addEventListener('devicechange', this.#onDeviceChange);
    else this.options.mediaDevices?.removeEventListener('devicechange', this.#onDeviceChange);
  }
}
