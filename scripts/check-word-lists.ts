/**
 * Fails on a list that names every word of a type and isn't what makes the type: the next word would be missing there, and
 * nothing would tell.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  isArrayLiteralExpression,
  isArrayTypeNode,
  isAsExpression,
  isNewExpression,
  isSatisfiesExpression,
  isStringLiteral,
  isTypeOperatorNode,
  isTypeReferenceNode,
  isVariableDeclaration,
  type Node,
  type TypeNode,
} from 'typescript/ast';
import { API, type Checker, isStringLiteralType, isUnionType } from 'typescript/sync';
import { projectDir } from './folders.ts';
import { projectFiles } from './project-files.ts';

const leastWords = 3;
const typedList = /(?:\[\]|Set<[^=\n]+>) = (?:new Set\()?\[|\](?: as const)? satisfies /;
const files = projectFiles('*.ts', '*.tsx')
  .filter((file) => /(?<!\.test|\.test-support|\.d)\.tsx?$/.test(file))
  .filter((file) => typedList.test(readFileSync(join(projectDir, file), 'utf8')));

const api = new API({ cwd: projectDir });
const found = [
  ...listsIn('tsconfig.json', (file) => !file.startsWith('app/')),
  ...listsIn('app/tsconfig.json', (file) => file.startsWith('app/')),
];
api.close();
for (const { file, text } of found) {
  console.error(`${file}: ${text} names all words there are. Make the type from the list, or the list from a table.`);
}
process.exitCode = found.length > 0 ? 1 : 0;

function listsIn(config: string, isMeant: (file: string) => boolean): { file: string; text: string }[] {
  const [project] = api.createSnapshot({ openProjects: [join(projectDir, config)] }).getProjects();
  if (!project) throw new Error(`${config} cannot be read.`);
  return files.filter(isMeant).flatMap((file) => {
    const source = project.program.getSourceFile(join(projectDir, file));
    return source ? wholeLists(source, project.checker).map((text) => ({ file, text })) : [];
  });
}

function wholeLists(node: Node, checker: Checker): string[] {
  const given = isVariableDeclaration(node)
    ? node.initializer
    : isSatisfiesExpression(node)
      ? node.expression
      : undefined;
  const type = isVariableDeclaration(node) || isSatisfiesExpression(node) ? node.type : undefined;
  const own = type && given && namesAll(type, given, checker) ? [node.getText().split('\n')[0] ?? ''] : [];
  const inner: string[] = [];
  node.forEachChild((child) => void inner.push(...wholeLists(child, checker)));
  return [...own, ...inner];
}

function namesAll(type: TypeNode, given: Node, checker: Checker): boolean {
  const made = isAsExpression(given) ? given.expression : given;
  const list = isNewExpression(made) ? made.arguments?.[0] : made;
  const words = list && isArrayLiteralExpression(list) ? list.elements.filter(isStringLiteral) : [];
  const element = words.length >= leastWords ? elementOf(type) : undefined;
  const union = element && checker.getTypeFromTypeNode(element);
  if (!union || !isUnionType(union)) return false;
  const members = union.getTypes();
  return members.length === words.length && members.every(isStringLiteralType);
}

function elementOf(type: TypeNode): TypeNode | undefined {
  if (isTypeOperatorNode(type)) return elementOf(type.type);
  if (isArrayTypeNode(type)) return type.elementType;
  return isTypeReferenceNode(type) ? type.typeArguments?.[0] : undefined;
}
