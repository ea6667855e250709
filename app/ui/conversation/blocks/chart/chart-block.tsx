import type { BlockOf } from '../../../../../common/blocks/block.ts';
import { classes } from '../../../controls/classes.ts';
import { AxisChart } from './axis-chart.tsx';
import { chartData, maxUnitChars } from './chart-data.ts';
import { seriesColour } from './chart-scale.ts';
import { DonutChart, donutSlices } from './donut-chart.tsx';
import './chart-block.css';

export function ChartBlock(block: BlockOf<'chart'>) {
  const { kind, title = 'Chart', unit = '' } = block;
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
