import { posix } from 'node:path';
import { localName, xmlAttr, xmlTokens } from '../../../common/text/xml-tokens.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { ZipBudget, ZipEntry } from './zip.ts';
import { readZipEntry, zipEntries, zipLimits } from './zip.ts';

interface Relationship {
  id: string;
  type: string;
  /** The name of a part of this package. */
  target: string;
}

/** An element that closes itself is opened and then closed. */
export interface XmlVisitor {
  open?(name: string, attrs: string): void;
  close?(name: string): void;
  text?(text: string): void;
}

/** The parts of one office file, all read from one budget. */
export class OfficePackage {
  readonly #entries: Map<string, ZipEntry>;
  readonly #budget: ZipBudget = { left: zipLimits.totalBytes };

  constructor(private readonly bytes: Buffer) {
    this.#entries = zipEntries(bytes);
  }

  get names(): string[] {
    return [...this.#entries.keys()];
  }

  has(part: string): boolean {
    return this.#entries.has(part);
  }

  /** Shows a part to the visitor, without the elements named in `skipped`. Other work gets its turns meanwhile. */
  async walk(part: string, visitor: XmlVisitor, skipped: string[] = []): Promise<void> {
    const entry = this.#entries.get(part);
    if (!entry) return;
    const xml = new TextDecoder().decode(readZipEntry(this.bytes, entry, this.#budget));
    let skipDepth = 0;
    for (const token of xmlTokens(xml)) {
      if (token.kind === 'pause') await nextRound();
      else if (token.kind !== 'text' && skipped.includes(token.name)) {
        skipDepth = token.kind === 'close' ? Math.max(0, skipDepth - 1) : skipDepth + (token.empty ? 0 : 1);
      } else if (skipDepth === 0) {
        if (token.kind === 'text') visitor.text?.(token.text);
        if (token.kind === 'open') visitor.open?.(token.name, token.attrs);
        if (token.kind === 'close' || (token.kind === 'open' && token.empty)) visitor.close?.(token.name);
      }
    }
  }

  /** The attribute texts of the elements with this local name. */
  async attributesOf(part: string, element: string): Promise<string[]> {
    const found: string[] = [];
    await this.walk(part, {
      open(name, attrs) {
        if (localName(name) === element && found.length < zipLimits.entries) found.push(attrs);
      },
    });
    return found;
  }

  /** Those of the package itself for the empty name. Nothing leads outside. */
  async relationships(part: string): Promise<Relationship[]> {
    const { dir, base } = posix.parse(part);
    return (await this.attributesOf(posix.join(dir, '_rels', `${base}.rels`), 'Relationship')).flatMap((attrs) => {
      const [id, type, target, mode] = ['Id', 'Type', 'Target', 'TargetMode'].map((name) => xmlAttr(attrs, name));
      if (!id || !type || !target || mode === 'External') return [];
      return { id, type, target: posix.resolve('/', dir, target).slice(1) };
    });
  }

  async mainPart(usualName: string): Promise<string> {
    return targetOfType(await this.relationships(''), 'officeDocument') ?? usualName;
  }
}

export function targetOfType(relationships: Relationship[], type: string): string | undefined {
  return relationships.find((relationship) => relationship.type.endsWith(`/${type}`))?.target;
}

export function partBeside(part: string, name: string): string {
  return posix.join(posix.dirname(part), name);
}

/** No real document nests so deep, and each level of a table copies all that it holds. */
export function limitNesting(depth: number): void {
  if (depth > 32) throw new Error('The document nests too deep.');
}
