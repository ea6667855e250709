/**
 * Fails on a part that a class may be given and that the product never gives, such as an optional argument that tests alone
 * pass: the product runs without it, and nothing tells. A part with a default is there all the same. Where fields come from
 * elsewhere, in a variable or a spread, they count as given.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  type Expression,
  isCallExpression,
  isClassLikeDeclaration,
  isConstructorDeclaration,
  isIdentifier,
  isImportDeclaration,
  isInterfaceDeclaration,
  isIntersectionTypeNode,
  isMethodSignatureDeclaration,
  isNewExpression,
  isObjectLiteralExpression,
  isPropertySignatureDeclaration,
  isSpreadAssignment,
  isSpreadElement,
  isStringLiteral,
  isTypeAliasDeclaration,
  isTypeLiteralNode,
  isTypeReferenceNode,
  type Node,
  type SourceFile,
  SyntaxKind,
  type TypeNode,
} from 'typescript/ast';
import { API } from 'typescript/sync';
import { projectDir } from './folders.ts';
import { projectFiles } from './project-files.ts';

interface Part {
  file: string;
  className: string;
  /** Which argument it is, or is a field of. */
  index: number;
  field?: string;
  name: string;
}

const folders = ['app', 'common', 'desktop', 'machine', 'meet', 'runtime'];
const files = projectFiles(...folders).filter((file) => /(?<!\.test|\.test-support|\.d)\.tsx?$/.test(file));
const texts = new Map(files.map((file) => [file, readFileSync(join(projectDir, file), 'utf8')]));

const api = new API({ cwd: projectDir });
const sources = new Map<string, SourceFile>();
const parts: Part[] = [];
const calls = new Map<string, (readonly Expression[])[]>();

for (const [file, text] of texts)
  if (text.includes('constructor(')) walk(sourceOf(file), (node) => findParts(file, node));
const wanted = new Set(parts.map(({ className }) => className));
for (const [file, text] of texts) {
  const made = text.match(/(?<=\b(?:new|extends) )\w+/g) ?? [];
  if (made.some((name) => wanted.has(name))) walk(sourceOf(file), findCalls);
}
const missing = parts.filter((part) => !isGiven(part) && !hasDefault(part));
for (const { file, className, name } of missing) {
  console.error(`${file}: nothing in the product gives ${className} its "${name}". Give it, or take it out.`);
}
api.close();
process.exitCode = missing.length > 0 ? 1 : 0;

function sourceOf(file: string): SourceFile {
  const known = sources.get(file) ?? api.createSourceFileFromFile(join(projectDir, file)).sourceFile;
  sources.set(file, known);
  return known;
}

function walk(node: Node, visit: (node: Node) => void): void {
  visit(node);
  node.forEachChild((child) => walk(child, visit));
}

function findParts(file: string, node: Node): void {
  if (!isClassLikeDeclaration(node) || !node.name) return;
  const className = node.name.text;
  const parameters = node.members.find(isConstructorDeclaration)?.parameters ?? [];
  for (const [index, { name, questionToken, type }] of parameters.entries()) {
    if (questionToken) parts.push({ file, className, index, name: name.getText() });
    for (const field of type ? optionalFields(file, type) : []) {
      parts.push({ file, className, index, field, name: field });
    }
  }
}

function optionalFields(file: string, type: TypeNode): string[] {
  if (isIntersectionTypeNode(type)) return type.types.flatMap((one) => optionalFields(file, one));
  if (isTypeLiteralNode(type)) return type.members.flatMap(optionalField);
  if (!isTypeReferenceNode(type) || !isIdentifier(type.typeName)) return [];
  const { text } = type.typeName;
  for (const statement of sourceOf(file).statements) {
    if (isInterfaceDeclaration(statement) && statement.name.text === text)
      return statement.members.flatMap(optionalField);
    if (isTypeAliasDeclaration(statement) && statement.name.text === text) return optionalFields(file, statement.type);
    if (!isImportDeclaration(statement) || !isStringLiteral(statement.moduleSpecifier)) continue;
    const from = join(file, '..', statement.moduleSpecifier.text);
    if (new RegExp(`\\b${text}\\b`).test(statement.getText()) && texts.has(from)) return optionalFields(from, type);
  }
  return [];
}

function optionalField(member: Node): string[] {
  if (!isPropertySignatureDeclaration(member) && !isMethodSignatureDeclaration(member)) return [];
  return member.postfixToken ? [member.name.getText()] : [];
}

function findCalls(node: Node): void {
  if (isNewExpression(node)) addCall(node.expression.getText(), node.arguments ?? []);
  if (!isClassLikeDeclaration(node)) return;
  const base = node.heritageClauses?.find(({ token }) => token === SyntaxKind.ExtendsKeyword)?.types[0]?.getText();
  if (base === undefined) return;
  walk(node, (inner) => {
    if (isCallExpression(inner) && inner.expression.kind === SyntaxKind.SuperKeyword) addCall(base, inner.arguments);
  });
}

function addCall(className: string, given: readonly Expression[]): void {
  calls.set(className, [...(calls.get(className) ?? []), given]);
}

/** Also when nothing here makes one: others may, by a name of their own. */
function isGiven({ className, index, field }: Part): boolean {
  const all = calls.get(className);
  return !all || all.some((given) => given.some(isSpreadElement) || givesField(given[index], field));
}

function givesField(argument: Expression | undefined, field: string | undefined): boolean {
  if (!argument || !field || !isObjectLiteralExpression(argument)) return argument !== undefined;
  return argument.properties.some((one) => isSpreadAssignment(one) || one.name?.getText() === field);
}

function hasDefault({ name }: Part): boolean {
  const isDefault = new RegExp(`(?:[{,]|^) *${name}(?:: \\w+)? = .*[,}]|\\b${name} \\?\\? `, 'm');
  return [...texts.values()].some((text) => text.includes(name) && isDefault.test(text));
}
