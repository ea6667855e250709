// What somebody writes into the workspace now, a program or an agent with more rights may run or obey later. So it is asked
// about when it is written in a turn for others than the owner.
import { relative, sep } from 'node:path';
import { isSteeringPath } from '../../prompts/home/instruction-files.ts';
import { isOutsider } from '../../visibility/colleague-ids.ts';

/** What programs and shells load from a folder though nobody names it. Git's own folder counts as a command. */
const loadedUnnamed =
  /(?:^|\/)(?:\.(?:husky|githooks|vscode|idea|devcontainer|direnv)\/|\.(?:envrc|npmrc|yarnrc(?:\.yml)?|pnpmfile\.cjs|gitconfig|gitmodules|bashrc|bash_profile|bash_login|bash_logout|profile|zshrc|zshenv|zprofile|zlogin|inputrc|vimrc|exrc|gdbinit|lldbinit|pythonrc)$|(?:site|user)customize\.py$)/i;

/** What is read, and not run. Programs have ever new names, so for outsiders these are listed. */
const documents =
  /\.(?:pdf|docx?|xlsx?|pptx?|od[tsp]|rtf|txt|md|csv|tsv|json|xml|html?|eml|msg|ics|vcf|log|epub|pages|numbers|key|org|rst|adoc|srt|vtt|bib|gpx|kml|geojson|ofx|qif|sta|png|jpe?g|gif|webp|heic|svg|tiff?|bmp|avif|mp3|m4a|wav|ogg|opus|flac|mp4|mov|webm|mkv|zip|7z|gz|tar|p7s)$/i;
const settingsOfPrograms =
  /(?:^|\/)(?:(?:package|composer|deno|project|nx|turbo|lerna|angular|vercel|firebase|mcp|tasks|launch|[jt]sconfig[^/]*)\.json|(?:requirements|constraints)[^/]*\.txt|cmakelists\.txt|(?:pom|build|ivy|nuget)\.xml)$/i;

/** `path` and `workspace` are real paths. */
export function isObeyedLater(path: string, workspace: string, people: readonly string[]): boolean {
  // A part of a split works in a checkout of its own.
  const route = relative(workspace, path)
    .split(sep)
    .join('/')
    .replace(/^\.worktrees\/[^/]+\/[^/]+\//, '');
  if (isSteeringPath(path) || loadedUnnamed.test(route)) return true;
  if (route.startsWith('../') || !people.some(isOutsider)) return false;
  const isHidden = /(?:^|\/)\./.test(route);
  return isHidden || !documents.test(route) || settingsOfPrograms.test(route);
}
