import { useMemo } from 'preact/hooks';
import { cutText } from '../../../../../common/text/cut-text.ts';
import { Table } from '../../../controls/layout/table.tsx';
import { memo } from '../../../controls/memo.ts';
import { PaneNote } from '../pane-content.tsx';
import { useGrowingCount } from '../use-growing-count.tsx';
import { readTable } from './read-table.ts';
import './csv-table.css';

const cellsPerStep = 1500;
/** A quote that is never closed makes one cell of the rest of the file. */
const longestCell = 2000;

interface CsvTableProps {
  text: string;
  path: string;
  /** Where the person finds what is cut. */
  rest: string;
}

export function CsvTable({ text, path, rest }: CsvTableProps) {
  const { header, rows, total, columns, numeric } = useMemo(() => readTable(text, path), [text, path]);
  const { count, end } = useGrowingCount(rows.length, Math.min(200, Math.ceil(cellsPerStep / (header.length || 1))));
  if (header.length === 0) return <PaneNote text="This file holds no rows." />;
  const cuts = [
    rows.length < total && `the first ${rows.length.toLocaleString()} of ${total.toLocaleString()} rows`,
    columns > header.length && `the first ${header.length} of ${columns} columns`,
  ].filter(Boolean);
  return (
    <>
      {cuts.length > 0 && <small>{`Showing ${cuts.join(' and ')} – ${rest}.`}</small>}
      <div class="csv-table no-swipe">
        <Table>
          <thead>
            <Row Cell="th" cells={header} numeric={numeric} />
          </thead>
          <tbody>
            {rows.slice(0, count).map((cells, at) => (
              <Row key={at} Cell="td" cells={cells} numeric={numeric} />
            ))}
          </tbody>
        </Table>
      </div>
      {end}
    </>
  );
}

const Row = memo(({ Cell, cells, numeric }: { Cell: 'th' | 'td'; cells: string[]; numeric: boolean[] }) => (
  <tr>
    {cells.map((cell, at) => (
      <Cell key={at} class={numeric[at] ? 'number' : undefined}>
        {cutText(cell, longestCell)}
      </Cell>
    ))}
  </tr>
));
