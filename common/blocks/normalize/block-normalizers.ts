import type { BlockType } from '../block.ts';
import { approve, checklist, choice, confirm, record, review, timer, upload } from './asks.ts';
import { chart } from './chart.ts';
import { callout, file, media, progress } from './displays.ts';
import { form } from './form.ts';
import { cards, compare, stats, steps, timeline } from './lists.ts';
import type { Normalizer } from './normalizer.ts';
import { table } from './table.ts';
import { tabs } from './tabs.ts';

export const blockNormalizers: { [Type in BlockType]: Normalizer<Type> } = {
  callout,
  steps,
  table,
  stats,
  chart,
  timeline,
  compare,
  cards,
  media,
  file,
  progress,
  tabs,
  choice,
  form,
  approve,
  checklist,
  timer,
  record,
  upload,
  confirm,
  review,
};
