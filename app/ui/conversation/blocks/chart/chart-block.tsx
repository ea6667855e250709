import type { BlockOf } from '../../../../../common/blocks/block.ts';
import { chartTable } from '../../../../../common/blocks/message/block-words.ts';
import { classes } from '../../../controls/classes.ts';
import { TableBlock } from '../display/table-block.tsx';
import { AxisChart } from './axis-chart.tsx';
import { chartData, maxUnitChars } from './chart-data.ts';
import { seriesColour } from './chart-scale.ts';
import { DonutChart, donutSlices } from './donut-chart.tsx';
import './chart-block.css';

export function ChartBlock(block: BlockOf<'chart'>) {
  const { kind, title = 'Chart', unit = '', x } = block;
  const { names, rows, unclear } = chartTable(block);
  // Drawn, a number that may be another one would look certain.
  if (unclear.length > 0) {
    const columns = [x, ...names].map((name) => ({ key: name, label: name }));
    const cells = rows.map(({ label, values }) => [label, ...values]);
    return <TableBlock type="table" title={title} columns={columns} rows={cells} caption={unit} />;
  }
  const chart = chartData(block);
  const label = `${title} (${kind})`;
  const slices = kind === 'donut' ? donutSlices(chart) : undefined;
  const legend =
    slices?.map(({ category, percent, colour }) => ({ text: `${category} ${percent} %`, colour })) ??
    (chart.series.length > 1
      ? chart.series.map(({ name }, place) => ({ text: name, colour: seriesColour(place) }))
      : []);
  return (
    <figure class={classes('chart-block', slices && 'donut')}>
      {slices ? <DonutChart label={label} slices={slices} /> : <AxisChart label={label} block={block} chart={chart} />}
      <ChartTable {...block} />
      {legend.length > 0 && (
        <ul>
          {legend.map(({ text, colour }, place) => (
            <li key={place} class="marked">
              <span class="swatch" style={{ background: colour }} />
              {text}
            </li>
          ))}
        </ul>
      )}
      {unit.length > maxUnitChars && <figcaption>{unit}</figcaption>}
    </figure>
  );
}

/** The exact values, for a screen reader. */
function ChartTable({ unit, ...block }: BlockOf<'chart'>) {
  const { names, rows } = chartTable(block);
  return (
    <div class="spoken">
      <table aria-label="Values">
        <thead>
          <tr>
            {[block.x, ...names.map((name) => (unit ? `${name} (${unit})` : name))].map((name, place) => (
              <th key={place} scope="col">
                {name}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map(({ label, values }, row) => (
            <tr key={row}>
              <th scope="row">{label}</th>
              {values.map((value, place) => (
                <td key={place}>{value}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
