import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { isGiven, isPlainObject } from '../../../common/json.ts';
import type { SplitPart } from '../../../common/records/split.ts';
import type { Services } from '../../services.ts';
import { splitLimits } from '../split-limits.ts';
import {
  readAfter,
  readEffort,
  readModel,
  readNeeds,
  readPick,
  readTemperature,
  readText,
  requireText,
} from './part-fields.ts';

/** What its origin says of a part. */
export type PartSpec = Omit<
  SplitPart,
  'id' | 'groupId' | 'agentId' | 'idx' | 'of' | 'status' | 'attempts' | 'createdAt'
>;

/** `idx`: the number that the part gets. `cwd`: the folder that its group works in. */
export function readPart(services: Services, value: unknown, idx: number, cwd: string | undefined): PartSpec {
  const name = `Part #${idx}`;
  if (!isPlainObject(value)) throwBadRequest(`${name} must be an object with a title and a brief.`);
  const title = requireText(value.title, `${name}'s title`, splitLimits.titleChars);
  const brief = requireText(value.brief, `${name}'s brief`, splitLimits.briefChars);
  const returns = readText(value.returns, `${name}'s returns`, splitLimits.returnsChars);
  const context = readContext(name, value.context);
  const worktree = readWorktree(name, value.worktree, cwd);
  const model =
    readModel(services, name, value.model) ?? (context === 'brief' ? readNeeds(name, value.needs) : undefined);
  return dropUndefined({
    title,
    brief,
    returns,
    context,
    worktree,
    model,
    effort: readEffort(name, value.effort),
    temperature: readTemperature(name, value.temperature),
    chat: readText(value.chat, `${name}'s chat`, 80),
    pick: context === 'fork' ? readPick(name, value) : undefined,
    after: readAfter(name, idx, value.after),
  });
}

function readContext(part: string, value: unknown): SplitPart['context'] {
  if (!isGiven(value)) return 'brief';
  if (value !== 'fork' && value !== 'brief') throwBadRequest(`${part}: context must be fork or brief.`);
  return value;
}

function readWorktree(part: string, value: unknown, cwd: string | undefined): boolean {
  if (isGiven(value) && typeof value !== 'boolean') throwBadRequest(`${part}: worktree must be true or false.`);
  if (value === true && !cwd) {
    throw new OstrelError(
      'conflict',
      `${part} asks for its own worktree, but this turn has no working folder (a git repository in the workspace).`,
    );
  }
  return value === true;
}
