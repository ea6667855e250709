import { existsSync, readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { Row } from '../../../../common/columns.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { readFileSync } from '../../../../machine/files/open-file.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { checkPattern } from './check-pattern.ts';
import { type PatternEntry, type PatternView, patternView } from './pattern-entry.ts';

interface RowHead {
  id: string;
  updated_at: number;
}

const builtinPrefix = 'builtin:';
const maxSaved = 200;
const maxTextChars = 20_000;

/** Example teams: those shipped with the app, then those of the table `team_patterns`, which is only read. */
export class PatternStore {
  #builtin?: PatternEntry[];
  /**
   * The patterns read from the table. An invalid row is kept without an entry, so that it is logged only when it
   * changes.
   */
  readonly #saved = new Map<string, { updatedAt: number; entry?: PatternEntry }>();

  constructor(
    private readonly services: Pick<Services, 'db' | 'log'>,
    private readonly folder: string,
  ) {}

  list(): PatternView[] {
    return this.entries().map(patternView);
  }

  entries(): PatternEntry[] {
    const sql = 'SELECT id, updated_at FROM team_patterns ORDER BY updated_at DESC LIMIT +?';
    const heads = this.services.db.all<RowHead>(sql, [maxSaved]);
    const listed = new Set(heads.map(({ id }) => id));
    for (const id of this.#saved.keys()) if (!listed.has(id)) this.#saved.delete(id);
    return [...this.builtin(), ...heads.flatMap((head) => this.load(head) ?? [])];
  }

  entry(id: string): PatternEntry {
    const entry = id.startsWith(builtinPrefix) ? this.builtin().find((each) => each.id === id) : this.#savedEntry(id);
    if (!entry) throw new OstrelError('not_found', 'This pattern does not exist.');
    return entry;
  }

  text(id: string): { pattern: PatternView; text: string } {
    const entry = this.entry(id);
    const text = entry.text ?? String(this.#row(id)?.body ?? '');
    return { pattern: patternView(entry), text: cutText(text, maxTextChars) };
  }

  builtin(): PatternEntry[] {
    this.#builtin ??= (existsSync(this.folder) ? readdirSync(this.folder) : [])
      .filter((file) => file.endsWith('.md'))
      .sort()
      .flatMap(
        (file) => guarded(this.services.log, 'built-in pattern unreadable', () => this.#read(file), { file }) ?? [],
      );
    return this.#builtin;
  }

  load({ id, updated_at: updatedAt }: RowHead): PatternEntry | undefined {
    const cached = this.#saved.get(id);
    if (cached?.updatedAt === updatedAt) return cached.entry;
    const row = this.#row(id);
    const entry = row && guarded(this.services.log, 'team pattern unreadable', () => entryFromRow(row), { id });
    if (row) this.#saved.set(id, { updatedAt, entry });
    else this.#saved.delete(id);
    return entry;
  }

  #savedEntry(id: string): PatternEntry | undefined {
    const head = this.services.db.get<RowHead>('SELECT id, updated_at FROM team_patterns WHERE id = ?', [id]);
    return head && this.load(head);
  }

  #row(id: string): Row | undefined {
    return this.services.db.get('SELECT * FROM team_patterns WHERE id = ?', [id]);
  }

  #read(file: string): PatternEntry {
    const text = readFileSync(join(this.folder, file), 'utf8');
    const id = builtinPrefix + basename(file, '.md');
    return { id, source: 'builtin', summary: checkPattern(text), updatedAt: 0, text };
  }
}

function entryFromRow(row: Row): PatternEntry {
  return {
    id: String(row.id),
    source: String(row.source),
    summary: checkPattern(String(row.body)),
    provenance: JSON.parse(String(row.provenance)) ?? undefined,
    updatedAt: Number(row.updated_at),
  };
}
