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
import { describePick } from './describe-pick.ts';
import { elementPicker } from './element-picker.ts';
import { elementSelectors } from './element-selectors.ts';
import { installSidePage } from './install-side-page.ts';
import { reportChanges } from './report-changes.ts';
import { reportEntered } from './report-entered.ts';
import { reportInput } from './report-input.ts';
import { secretPlaces } from './secret-places.ts';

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
