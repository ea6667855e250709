const tableLimits = { rows: 2000, columns: 60 };

const numberPattern = /^[+\-−]?(?:(?:\d{1,3}(?:[.,' \u00a0\u202f]\d{3})+|\d+)(?:[.,]\d+)?(?:\s*%)?|[.,]\d+)$/;
const longestNumber = 400;

export function isTableName(name: string): boolean {
  return /\.[ct]sv$/i.test(name);
}

export function readTable(given: string, path: string) {
  const text = given.replace(/^\uFEFF/, '');
  const separator = guessSeparator(text, path);
  const read = parseDelimited(text, separator, tableLimits.rows + 1);
  const columns = Math.max(0, ...read.rows.map((row) => row.length));
  const length = Math.min(columns, tableLimits.columns);
  const [header = [], ...rows] = read.rows.map((row) => Array.from({ length }, (_, at) => row[at] ?? ''));
  const numeric = header.map((_, at) => {
    const cells = rows.flatMap((row) => row[at]?.trim() || []);
    return cells.length > 0 && cells.every((cell) => cell.length <= longestNumber && numberPattern.test(cell));
  });
  return { header, rows, total: Math.max(0, read.total - 1), columns, numeric, separator };
}

function guessSeparator(text: string, path: string): string {
  if (/\.tsv$/i.test(path)) return '\t';
  let best = { separator: ',', score: 0 };
  for (const separator of ',;\t') {
    const { rows } = parseDelimited(text.slice(0, 16_384), separator, 20);
    // The last row may be cut.
    if (rows.length > 1) rows.pop();
    const width = rows[0]?.length ?? 0;
    const score = width < 2 ? 0 : width * rows.filter((row) => row.length === width).length;
    if (score > best.score) best = { separator, score };
  }
  return best.separator;
}

/** The first `limit` rows, and how many there are. An empty line is no row. */
function parseDelimited(text: string, separator: string, limit: number): { rows: string[][]; total: number } {
  const rows: string[][] = [];
  let total = 0;
  let row: string[] = [];
  let field = '';
  let quoted = false;
  let rowStart = 0;

  function endRow(at: number): void {
    if (at > rowStart && total++ < limit) rows.push([...row, field]);
    row = [];
    field = '';
    rowStart = at + 1;
  }

  for (let at = 0; at < text.length; at++) {
    const char = text[at];
    if (quoted) {
      const quote = text.indexOf('"', at);
      const end = quote < 0 ? text.length : quote;
      field += text.slice(at, end);
      at = end;
      if (text[at + 1] === '"') field += text[++at];
      else quoted = false;
    } else if (char === '"' && field === '') quoted = true;
    else if (char === '\n' || char === '\r') endRow(at);
    else if (char !== separator) field += char;
    else {
      row.push(field);
      field = '';
    }
  }
  endRow(text.length);
  return { rows, total };
}
