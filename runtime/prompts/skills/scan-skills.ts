import { compareText } from '../../../common/text/compare-text.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { refuseNotBuilt } from '../../not-built.ts';

/** What the runtime needs so far of a skill found outside the registry's roots. */
export interface FoundSkill {
  name: string;
  description: string;
  /** Its folder below the scanned root, with "/". */
  route: string;
}

export interface SkillScan {
  skills: FoundSkill[];
  truncated: boolean;
}

interface ScanOptions {
  authority: string;
  maxDepth?: number;
  maxFolders?: number;
  maxSkills?: number;
  maxBytes?: number;
  describe?: boolean;
}

export function scanSkills(_root: string, _options: ScanOptions): SkillScan {
  return refuseNotBuilt('scanSkills');
}

export function skillIndexLines(skills: readonly FoundSkill[], { max = 30, descriptionChars = 300 } = {}): string[] {
  return skills
    .toSorted((a, b) => a.name.localeCompare(b.name) || compareText(a.route, b.route))
    .slice(0, max)
    .map(
      ({ name, description, route }) =>
        `- ${name} – ${cutText(description, descriptionChars)}${route && ` (${route})`}`,
    );
}
