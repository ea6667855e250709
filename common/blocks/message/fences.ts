export interface Fence {
  /** The first word of the info text, as written; empty for a bare fence. */
  name: string;
  /** The rest of the info text. */
  attrs: string;
  body: string;
  /** The number of the body's first line in the text, from 0. */
  bodyLine: number;
  /** An open fence runs to the end of the text. */
  closed: boolean;
}

type FenceKind = 'ui' | 'mermaid' | 'app' | 'code';

export function fenceKind(name: string): FenceKind {
  if (/^(?:ui|ot-ui|ui-json|a2ui)$/i.test(name)) return 'ui';
  if (/^(?:mermaid|mmd)$/i.test(name)) return 'mermaid';
  return /^(?:app|ot-app)$/i.test(name) ? 'app' : 'code';
}

/** A text as its fences and the stretches between them, in order. A blank stretch is left out. */
export function splitFences(text: string): (string | Fence)[] {
  const pieces: (string | Fence)[] = [];
  let lines: string[] = [];
  let bodyLine = 0;
  let open: ReturnType<typeof openingOf>;

  function endPiece(closed: boolean): void {
    const body = lines.join('\n');
    if (open) pieces.push({ name: open.name, attrs: open.attrs, body, bodyLine, closed });
    else if (body.trim()) pieces.push(body);
    lines = [];
  }

  for (const [number, line] of text.split(/\r\n?|\n/).entries()) {
    const opening = open ? undefined : openingOf(line);
    if (opening || (open && closes(line, open.marker))) {
      endPiece(true);
      open = opening;
      bodyLine = number + 1;
    } else {
      lines.push(line);
    }
  }
  endPiece(false);
  return pieces;
}

function openingOf(line: string): { marker: string; name: string; attrs: string } | undefined {
  const [, marker, name = '', attrs = ''] = /^[ \t]*(`{3,}|~{3,})\s*(\S*)(.*)/s.exec(line) ?? [];
  return marker && !name.includes('`') && !attrs.includes('`') ? { marker, name, attrs: attrs.trim() } : undefined;
}

function closes(line: string, marker: string): boolean {
  const run = line.trim();
  return run.startsWith(marker) && /^(?:`+|~+)$/.test(run);
}
