import { existsSync } from 'node:fs';
import { basename, join, sep } from 'node:path';
import { escapeRegExp } from '../../../common/text/escape.ts';

const longestPath = 1024;

/** Finds what a text names in a folder of the home folder, by full paths in prose, Markdown or JSON. */
export class Mentions {
  readonly #start: RegExp;

  constructor(private readonly folder: string) {
    const spellings = new Set([inJson(folder), folder, `~/${basename(folder)}`]);
    this.#start = new RegExp(`(?:${[...spellings].map(escapeRegExp).join('|')})(?![\\p{L}\\p{N}_-])`, 'gu');
  }

  /** Paths from the folder on; "" for the folder itself. */
  in(text: string): string[] {
    return [...text.matchAll(this.#start)].flatMap((found) => this.#namedAt(text, found.index + found[0].length) ?? []);
  }

  /** The text with `to` in place of the folder, wherever something is named that `moves`. */
  moved(text: string, to: string, moves: (path: string) => boolean): string {
    return text.replace(this.#start, (start, at: number) => {
      const path = this.#namedAt(text, at + start.length);
      if (path === undefined || !moves(path)) return start;
      return start.includes('\\\\') ? inJson(to) : to;
    });
  }

  /** Words that follow a path are a part of it only if such a file exists. */
  #namedAt(text: string, at: number): string | undefined {
    const [rest = ''] = /^[\\/]+[^"<>|*?`\u0000-\u001f]+/.exec(text.slice(at, at + longestPath)) ?? [];
    const path = sep === '/' ? rest : rest.replace(/[\\/]+/g, sep);
    for (let end = path.length; end > 1; end--) {
      const mayEnd = end === path.length || !/[\p{L}\p{N}\\/]/u.test(path[end] ?? '');
      if (mayEnd && existsSync(join(this.folder, path.slice(0, end)))) {
        return join(path.slice(1, end)).replace(/[\\/]+$/, '');
      }
    }
    return /^[\\/]*$/.test(path) ? '' : undefined;
  }
}

function inJson(text: string): string {
  return JSON.stringify(text).slice(1, -1);
}
