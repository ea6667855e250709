// What agents write where only certain words are taken: "completed" for "done", "medium" for "normal".
import { repeatPresets, todoRepeats } from '../tasks/todo-repeat.ts';

/**
 * The words of a row mean the same. The first row that has both the written word and a taken one decides, and nothing is guessed
 * where it has several of these.
 */
const alike = [
  'done complete completed finished',
  'done success successful succeeded ok good',
  'failed failure error danger critical',
  'failed blocked',
  'open todo',
  'todo pending open next waiting upcoming planned scheduled',
  'active running in_progress ongoing working doing current started',
  'open in_progress active ongoing started',
  'blocked waiting paused on_hold stuck',
  'dropped cancelled canceled',
  'warning warn',
  'info tip neutral note information',
  'medium normal moderate default standard',
  'normal low',
  'high important',
  'urgent critical',
  'max maximum highest',
  'donut pie doughnut pie_chart donut_chart',
  'bar column columns bars histogram bar_chart column_chart',
  'line lines line_chart',
  'area area_chart',
  'scatter points point dots scatter_plot',
  'video webcam camera',
  'audio voice mic microphone',
  'screen desktop',
  'front user selfie',
  'back environment rear',
  'screenshot image picture photo',
  'file document',
  'link url website',
  'longtext textarea multiline',
  'api_key apikey',
  'secret password token apikey api_key',
  'toggle checkbox boolean bool',
  'select dropdown choice radio',
  'number int integer',
  'date datetime',
  'email mail',
  'up increasing rising',
  'down decreasing falling',
  'flat stable unchanged',
  'mon monday',
  'tue tuesday tues',
  'wed wednesday',
  'thu thursday thurs',
  'fri friday',
  'sat saturday',
  'sun sunday',
  'landscape 1536x1024 16:9',
  'portrait 1024x1536 9:16',
  'square 1024x1024 1:1',
  // What arguments are called.
  'kind type',
  'text message body content',
  'path file filename',
  'query search',
  ...repeatPresets.map((preset) => `${preset} ${todoRepeats[preset].alias} every_${todoRepeats[preset].alias}`),
].map((row) => row.split(' '));

/** The one of these words that was meant. */
export function meantWord<Word extends string>(written: string, taken: readonly Word[]): Word | undefined {
  const said = spelled(written);
  const same = taken.find((word) => spelled(word) === said);
  if (same !== undefined) return same;
  for (const row of alike.filter((words) => words.includes(said))) {
    const [meant, another] = taken.filter((word) => row.includes(word));
    if (meant !== undefined) return another === undefined ? meant : undefined;
  }
  return undefined;
}

/** "In progress" and "in-progress" as "in_progress". */
export function spelled(written: string): string {
  return written
    .trim()
    .toLowerCase()
    .replace(/[\s-]+/g, '_');
}
