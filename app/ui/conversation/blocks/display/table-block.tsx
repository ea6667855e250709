import { useState } from 'preact/hooks';
import type { BlockOf } from '../../../../../common/blocks/block.ts';
import { Button } from '../../../controls/button.tsx';
import { Table } from '../../../controls/layout/table.tsx';
import { InlineMarkdown } from '../../../controls/markdown/markdown-view.tsx';
import './table-block.css';

const tableRowsShown = 20;

export function TableBlock({ columns, rows, caption, truncated, title }: BlockOf<'table'>) {
  const [all, setAll] = useState(false);
  const shown = all ? rows : rows.slice(0, tableRowsShown);
  const alignOf = (place: number, cells: string[]) =>
    ['left', 'center', 'right'].find((side) => side === columns[place]?.align) ??
    (cells.every(isNumericCell) ? 'right' : undefined);
  return (
    <>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a wide table is scrolled by the keyboard too. */}
      <section class="table-block no-swipe" tabIndex={0} aria-label={title ?? caption ?? 'Table'}>
        <Table>
          {caption && <caption>{caption}</caption>}
          {columns.some(({ label }) => label) && (
            <thead>
              <tr>
                {columns.map(({ label }, place) => (
                  <th
                    key={place}
                    scope="col"
                    style={{
                      textAlign: alignOf(
                        place,
                        rows.map((cells) => cells[place] || '0'),
                      ),
                    }}
                  >
                    {label}
                  </th>
                ))}
              </tr>
            </thead>
          )}
          <tbody>
            {shown.map((cells, row) => (
              <tr key={row}>
                {cells.map((cell, place) => (
                  <td
                    key={place}
                    class={isNumericCell(cell) ? 'number' : undefined}
                    data-label={columns[place]?.label}
                    style={{ textAlign: alignOf(place, [cell]) }}
                  >
                    <InlineMarkdown text={cell} />
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </Table>
      </section>
      {rows.length > tableRowsShown && (
        <div class="line">
          <Button variant="ghost" onClick={() => setAll(!all)}>
            {all ? 'Show less' : `Show all ${rows.length}`}
          </Button>
          {truncated && (
            <small>
              {rows.length} of {truncated} rows
            </small>
          )}
        </div>
      )}
    </>
  );
}

function isNumericCell(text: string): boolean {
  return /^[+\-−]?\s*(?:[€$£¥]\s*)?\d[\d.,\s]*[%€$£¥]?$/.test(text.trim());
}
