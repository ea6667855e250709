import { inputTypes } from '../../../common/browser/input-types.ts';
import { agentCursors } from '../../../common/in-page/agent-cursors.ts';
import { editorIn } from '../../../common/in-page/editor-frame.ts';
import { elementName } from '../../../common/in-page/element-name.ts';
import { elementRole } from '../../../common/in-page/element-role.ts';
import { fieldFacts } from '../../../common/in-page/field-functions.ts';
import { focusedElement } from '../../../common/in-page/focused-element.ts';
import { guardPress } from '../../../common/in-page/guard-press.ts';
import { pageScript } from '../../../common/in-page/page-script.ts';
import { readThings } from '../../../common/in-page/read-things.ts';
import { readSecretFields, secretFieldParts, watchSecretFields } from '../../../common/in-page/secret-fields.ts';
import { secretKeeper, writtenFields } from '../../../common/in-page/secret-keeper.ts';
import { shownText } from '../../../common/in-page/shown-text.ts';
import { thingWords } from '../../../common/in-page/thing-words.ts';
import { boxesOf } from './boxes-of.ts';
import { clipWords } from './clip-words.ts';
import { describePick, elementPicker, elementSelectors } from './element-picker.ts';
import { installSidePage } from './install-side-page.ts';
import { reportInput } from './report-input.ts';
import { secretPlaces } from './secret-places.ts';
import type { PageReport } from './side-page.ts';

export const reportBinding = '__otSideReport';

const parts = {
  boxesOf,
  agentCursors,
  clipWords,
  describePick,
  editorIn,
  elementName,
  elementPicker,
  elementRole,
  elementSelectors,
  focusedElement,
  guardPress,
  inputTypes,
  readSecretFields,
  readThings,
  reportChanges,
  reportEntered,
  reportInput,
  secretFieldParts,
  secretKeeper,
  secretPlaces,
  fieldFacts,
  shownText,
  thingWords,
  watchSecretFields,
  writtenFields,
};

/** Goes into the page beside `installSidePage`. */
export type SidePageParts = typeof parts;

/** Runs in every document and frame, in our world. */
export const sidePageScript = pageScript(installSidePage, reportBinding, parts);

/**
 * Tells once that somebody has entered something in this document, and again when the browser brings it back with that.
 * Where an editor takes the keys itself, nobody can know, and a letter counts. Runs in the page.
 */
function reportEntered(tell: (report: PageReport) => void): void {
  let isEntered = false;
  const enter = () => {
    if (!isEntered) tell({ k: 'entered' });
    isEntered = true;
  };
  const hear = <Name extends keyof WindowEventMap>(name: Name, listener: (event: WindowEventMap[Name]) => void) =>
    window.addEventListener(name, (event) => void (event.isTrusted && listener(event)), {
      capture: true,
      passive: true,
    });
  for (const name of ['beforeinput', 'input', 'paste', 'drop'] as const) hear(name, enter);
  hear('keydown', ({ key, ctrlKey, altKey, metaKey }) => {
    if ([...key].length === 1 && key !== ' ' && !ctrlKey && !altKey && !metaKey) enter();
  });
  hear('pageshow', ({ persisted }) => {
    if (persisted && isEntered) tell({ k: 'entered' });
    const [load] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
    if (persisted || load?.type === 'navigate') return;
    const fields = document.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea');
    if ([...fields].some((field) => field.value !== field.defaultValue)) enter();
  });
}

/** Tells at most every 150 ms that the document changed, while somebody waits for it. Runs in the page. */
function reportChanges(tell: () => void): (on: boolean) => boolean {
  const pauseMs = 150;
  let observer: MutationObserver | undefined;
  let last = Number.NEGATIVE_INFINITY;
  let due: ReturnType<typeof setTimeout> | undefined;
  const send = () => {
    due = undefined;
    last = performance.now();
    tell();
  };
  const changed = () => {
    if (due !== undefined) return;
    if (performance.now() - last >= pauseMs) send();
    else due = setTimeout(send, pauseMs);
  };
  return (on) => {
    if (on === (observer !== undefined)) return on;
    observer?.disconnect();
    observer = on ? new MutationObserver(changed) : undefined;
    observer?.observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
    return on;
  };
}
