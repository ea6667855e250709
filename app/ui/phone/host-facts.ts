// What the phone's app tells of itself: the companies that it links to, and how it stands with the PC of this one.
import { signal } from '@preact/signals';
import type { JsonObject } from '../../../common/json.ts';
import { asNumber, asObjects, asText } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { nativePost } from '../foundation/link/native/native-port.ts';

export interface PhoneCompany {
  id: string;
  name: string;
  current: boolean;
  avatar?: string;
  pc?: string;
}

export interface PhoneStatus {
  connected: boolean;
  pc?: string;
  /** How many of the company's PCs are online. */
  online?: number;
  total?: number;
  /** Until when the meeting server's daily limit is used up. */
  limit?: number;
  /** One side is too old for the other. */
  floor?: { side: 'app' | 'pc'; pc: string; app?: string };
}

const maxCompanies = 50;
const maxAvatarChars = 32_768;

export const phoneCompanies = signal<PhoneCompany[]>([]);
export const phoneStatus = signal<PhoneStatus | null>(null);

export function switchCompany(id: string): void {
  nativePost({ t: 'switch', id });
}

export function addCompany(): void {
  nativePost({ t: 'add' });
}

export function readCompanies({ list }: JsonObject): PhoneCompany[] {
  const entries = Array.isArray(list) ? list.slice(0, maxCompanies) : [];
  return asObjects(entries).flatMap((entry) => {
    const id = shortText(entry.id, 64);
    if (!id) return [];
    const avatar = asText(entry.avatar);
    const hasAvatar = avatar.length <= maxAvatarChars && isPicture(avatar);
    const company = { id, name: shortText(entry.name, 80) ?? id, current: entry.current === true };
    return [{ ...company, avatar: hasAvatar ? avatar : undefined, pc: shortText(entry.pc, 80) }];
  });
}

export function readStatus(message: JsonObject): PhoneStatus {
  const [online, total] = [message.online, message.total].map((count) => asNumber(count) ?? -1) as [number, number];
  const areCounts = [online, total].every((count) => Number.isInteger(count) && count >= 0 && count <= 999);
  const limit = Number.isSafeInteger(message.limit) && Number(message.limit) > 0 ? Number(message.limit) : undefined;
  return {
    connected: message.connected === true,
    pc: shortText(message.pc, 80),
    ...(areCounts && total > 0 && online <= total && { online, total }),
    limit,
    floor: readFloor(message),
  };
}

/** A base64 data address that a page can show. */
export function isPicture(address: string): boolean {
  return /^data:image\/(jpeg|png|webp);base64,/.test(address);
}

function readFloor({ floor: side, floorPc, floorApp }: JsonObject): PhoneStatus['floor'] {
  const pc = shortText(floorPc, 40);
  if (!pc || (side !== 'app' && side !== 'pc')) return undefined;
  return { side, pc, app: side === 'app' ? shortText(floorApp, 40) : undefined };
}

function shortText(value: unknown, length: number): string | undefined {
  return firstChars(asText(value).trim(), length) || undefined;
}
