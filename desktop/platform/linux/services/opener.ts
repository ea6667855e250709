import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Opener } from '../../services.ts';
import type { Bus, BusObject } from './bus.ts';
import type { Programs } from './programs.ts';

const fileManager: BusObject = {
  name: 'org.freedesktop.FileManager1',
  path: '/org/freedesktop/FileManager1',
  interface: 'org.freedesktop.FileManager1',
};

export class LinuxOpener implements Opener {
  constructor(
    private readonly programs: Programs,
    private readonly bus: Bus | undefined,
  ) {}

  link(address: string): Promise<void> {
    return this.#open(address);
  }

  async path(path: string, reveal = false): Promise<void> {
    if (!reveal) return this.#open(path);
    const file = pathToFileURL(path).href;
    const isShown = await this.bus?.call(fileManager, 'ShowItems', 'ass', [file], '').catch(() => undefined);
    if (!isShown) await this.#open(dirname(path));
  }

  async #open(what: string): Promise<void> {
    const program = this.programs.find('xdg-open');
    if (!program) throw new Error('xdg-open is missing: install xdg-utils.');
    await this.programs.open(program, what);
  }
}
