/** Splits a script of Python, JavaScript and their like into its string literals and the code around them. */
export function splitLiterals(script: string): { code: string; literals: string[] } {
  const literals: string[] = [];
  let code = '';
  let index = 0;
  while (index < script.length) {
    const char = script[index]!;
    if (!'\'"`'.includes(char)) {
      code += char;
      index += 1;
      continue;
    }
    const quote = script.startsWith(char.repeat(3), index) ? char.repeat(3) : char;
    const start = index + quote.length;
    // An apostrophe in a comment opens nothing beyond its line.
    const endsWithLine = quote === "'" || quote === '"';
    let end = start;
    while (end < script.length && !script.startsWith(quote, end) && !(endsWithLine && script[end] === '\n')) {
      end += script[end] === '\\' ? 2 : 1;
    }
    literals.push(script.slice(start, end));
    code += char + char;
    index = end + quote.length;
  }
  return { code, literals };
}

export const DELETES_FILES =
  /\b(rmtree|removedirs|rmdir|rmdirSync|rmSync|unlink|unlinkSync|rimraf|rm_rf?|rm_f|remove_tree|remove_entry|removeSync|emptyDirSync|truncateSync)\b|\b(os|fs|Deno|File|Dir|FileUtils)\.(remove|delete|truncate)\b|\brm\s{0,9}\(|(?<![.\w])remove\(|__import__\(''\)\.remove\b|FileUtils\.rm\b/;
export const DELETES_RECORDS =
  /\b(drop_all|dropDatabase|deleteMany|delete_many|destroy_all|delete_all|flushall|flushdb)\b|(\.drop|::truncate)\(\)|\)\.delete\(\)/;
export const STARTS_PROGRAMS =
  /(?<!\/\.)\b(system|popen|subprocess|exec|execSync|execFileSync|spawn|spawnSync|shell_exec|passthru|qx)\b/;
/** What it runs stands there in a form that nobody can read. */
export const RUNS_UNREAD =
  /((?<!\.)\b(eval|exec|Function)|\b(system|popen|execSync|check_output))\([^;\n]{0,80}\b(b64decode|atob|fromhex|unhexlify|fromCharCode|Buffer\.from)\(/;
export const WRITES_FILES =
  /\b(write|writelines|write_text|write_bytes|writeFile|writeFileSync|appendFile|appendFileSync|file_put_contents|dump|copy|copyfile|copyFileSync|rename|renameSync|move)\b/;
export const READS_FILES = /\b(read|readlines|read_text|read_bytes|readFile|readFileSync|file_get_contents)\b/;
export const RUNS_QUERIES = /\b(execute|executescript|exec|query|run|prepare|raw)\b/;

const DESTRUCTIVE_QUERY =
  /\b(drop|alter)\s+(table|database|schema|view|materialized|index|column|type|user|role|function|trigger|owned|keyspace|extension|sequence)\b|\bdelete\s+(\w+\s+)?from\b|\btruncate\s+["`\w]|\bupdate\s+\S{1,200}\s+set\b/i;

/** Whether SQL deletes or overwrites data, or changes the schema. What stands in its strings is only text. */
export const isDestructiveSql = (sql: string) => DESTRUCTIVE_QUERY.test(sql.replace(/'[^']*'/g, "''"));
