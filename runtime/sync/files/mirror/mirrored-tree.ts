import type { Clash, MarkedText } from '../../../../common/text/joined-texts.ts';
import type { Disk } from './disk.ts';
import type { FileVersion } from './file-version.ts';
import type { MirrorEntries } from './mirror-entries.ts';

/** Which files of this PC other PCs have too, and what is special about them. Paths have "/" between their parts. */
export interface MirroredTree {
  readonly disk: Disk;
  readonly entries: MirrorEntries;
  /** Where looking for files begins. */
  readonly starts: readonly string[];
  readonly maxBytes: number;
  /** Of a new file. */
  readonly mode: number;
  carries(path: string): boolean;
  /** The folder from which the path leads. Throws when it is not the one that it was. */
  root(path: string): string;
  /** The path from there, where it is another one than PCs call the file by. */
  placeOf?(path: string): string;
  /** The name for a file beside the one that replaces it. None for what the app makes again. */
  copyPath(path: string, label: string, nth: number): string | undefined;
  /** How two PCs' versions of a text become one; of any other file, one stays beside the other. */
  joins?(path: string): ((a: MarkedText, b: MarkedText) => MarkedText) | undefined;
  /** Stays, even when it is empty. */
  keepsFolder?(path: string): boolean;
  /** No content, or one that says no more than that. */
  isBare?(path: string, sha: string): boolean;
  /** Whether what stands there, or that nothing does, was meant. */
  isMeant?(path: string): boolean;
  /** Another agent's version of the same file. */
  twin?(path: string, sha: string): FileVersion | undefined;
  /** The contents on which the PCs had agreed before this one began to mirror the file. */
  agreed?(path: string): ReadonlySet<string> | undefined;
}

/** What a mirror needs of the world around it. */
export interface MirrorHost {
  /** This PC's number. */
  self(): number;
  /** What a PC is called in the marks of texts, whatever its number. */
  id(pc: number): string;
  now(): number;
  /** When a backup last took the place of the files here. */
  restoredAt?(): number;
  /** Grows when PCs get other numbers: a version that was read before names others. */
  numbering?(): number;
  label(pc: number): string;
  /** Whoever changes such a file here needs the person's yes. */
  asksHere?(path: string): boolean;
  /** Brings the bytes of a version and says where they lie. */
  pull(path: string, version: FileVersion, from?: string): Promise<string>;
  /** Before a version from elsewhere takes effect. */
  arrives?(path: string, part: string | undefined): void;
  arrived?(path: string): void;
  /** Something there may be news to the other PCs. */
  report(path: string): void;
  /** Has these looked at soon. */
  later(paths: readonly string[]): void;
  /** Two PCs had changed the file: what stood here is beside it now. */
  kept?(path: string, copy: string): void;
  /** The file has become one text with that of another PC, where not all was clear. */
  clashed?(path: string, clash: Clash): void;
  failed(path: string, error: unknown): void;
}

/** The file has changed on the PC that sent this version, which will send the next one. */
export class HasChanged extends Error {}

/** No other PC has these bytes any more. */
export class NobodyHasIt extends HasChanged {}
