const delimiters = [',', ';', '\t'];

/** `isCutOff`: the last row ends inside quotes, so it may have swallowed the rows after it. */
export function readCsvRows(file: string): { rows: string[][]; isCutOff: boolean } {
  const text = file.replace(/^\uFEFF/, '');
  const delimiter = delimiterOf(text);
  const rows: string[][] = [];
  let row: string[] = [];
  let field = '';
  let isBlank = true;
  let isQuoted = false;
  const endField = () => {
    row.push(field);
    [field, isBlank] = ['', true];
  };
  const endRow = () => {
    const counts = row.length > 0 || !isBlank;
    endField();
    if (counts) rows.push(row);
    row = [];
  };
  const add = (char: string) => {
    field += char;
    isBlank &&= !char.trim();
  };
  for (let at = 0; at < text.length; at++) {
    const char = text.charAt(at);
    if (isQuoted) {
      if (char !== '"') add(char);
      else if (text[at + 1] === '"') add(text.charAt(++at));
      else isQuoted = false;
    } else if (char === '"' && isBlank) [field, isQuoted] = ['', true];
    else if (char === delimiter) endField();
    else if (char === '\n' || char === '\r') endRow();
    else add(char);
  }
  endRow();
  return { rows, isCutOff: isQuoted };
}

function delimiterOf(text: string): string | undefined {
  const [firstLine = ''] = text.replace(/"[^"]*"/g, '').split(/[\r\n]/, 1);
  const count = (delimiter: string) => firstLine.split(delimiter).length;
  return delimiters.toSorted((a, b) => count(b) - count(a))[0];
}
