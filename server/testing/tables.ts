import { readdirSync, readFileSync } from 'node:fs'
import { type Database, sql } from '../core/database/database.ts'

const header = `-- All tables as they are now, with the comments of the migrations. The command "npm run tables" writes this file. To change a
-- table, add a migration.
`

interface Table {
  name: string
  columns: { name: string; definition: string; constraints: string[] }[]
  constraints: string[]
  indexes: { name: string; definition: string }[]
  triggers: string[]
}

/** Describes all tables of a migrated database as SQL, with the comments of the migrations that created them. */
export async function describeTables(database: Database): Promise<string> {
  const tables = await database.snapshot((tx) =>
    tx.list<Table>(sql`
      with rule as (
        select conrelid, conkey, case when cardinality(conkey) = 1 then conkey[1] end as attnum, contype <> 'p' as is_minor,
          pg_get_constraintdef(oid, true) as definition
        from pg_constraint where contype <> 'n'
      )
      select relname as name, array(
        select json_build_object(
          'name', quote_ident(attname),
          'definition', concat_ws(' ', format_type(atttypid, atttypmod), case when attnotnull then 'not null' end, case
            when attidentity <> '' then 'generated always as identity'
            when attgenerated <> '' then 'generated always as (' || pg_get_expr(adbin, adrelid, true) || ') stored'
            else 'default ' || pg_get_expr(adbin, adrelid, true)
          end),
          'constraints', array(
            select definition from rule where conrelid = attrelid and rule.attnum = pg_attribute.attnum order by is_minor, definition
          )
        )
        from pg_attribute left join pg_attrdef on adrelid = attrelid and adnum = attnum
        where attrelid = pg_class.oid and attnum > 0 and not attisdropped order by attnum
      ) as columns, array(
        select definition from rule where conrelid = pg_class.oid and attnum is null order by is_minor, definition
      ) as constraints, array(
        select json_build_object('name', indexrelid::regclass::text, 'definition', pg_get_indexdef(indexrelid, 0, true))
        from pg_index where indrelid = pg_class.oid and not exists (select from pg_constraint where conindid = indexrelid and contype in ('p', 'u'))
        order by indexrelid
      ) as indexes, array(
        select pg_get_triggerdef(oid, true) from pg_trigger where tgrelid = pg_class.oid and not tgisinternal order by tgname
      ) as triggers
      from pg_class where relkind = 'r' and relnamespace = current_schema()::regnamespace
      -- In the order in which the migrations created them, so that the tables of one subject stand together.
      order by oid`),
  )
  const comments = readComments()
  return [header, ...tables.map((table) => describeTable(table, comments))].join('\n')
}

function describeTable({ name, columns, constraints, indexes, triggers }: Table, comments: Comments) {
  const withComment = (object: string, text: string) => [...(comments.get(object) ?? []), text]
  const columnLines = columns.map((column) => {
    const definition = [column.definition, ...column.constraints.map(withoutOwnColumn)].join(' ')
    return withComment(`${name}.${column.name}`, `${column.name} ${simplify(definition)}`)
  })
  const lines = [...columnLines, ...constraints.map((constraint) => [simplify(constraint)])]
  return [
    ...withComment(name, `create table ${name} (`),
    lines.map((line) => `  ${line.join('\n  ')}`).join(',\n'),
    ');',
    ...indexes.flatMap((index) => withComment(index.name, `${simplify(index.definition)};`)),
    ...triggers.map((trigger) => `${simplify(trigger)};`),
    '',
  ].join('\n')
}

/** A constraint that stands behind its column doesn't repeat the column's name. */
const withoutOwnColumn = (constraint: string) =>
  constraint.replace(/^FOREIGN KEY \(\w+\) /, '').replace(/^(PRIMARY KEY|UNIQUE) \(\w+\)/, '$1')

/** Rewrites SQL of PostgreSQL as the migrations write it: small letters, short names of types, no casts of texts. */
const simplify = (text: string) =>
  text
    .replace(/'[^']*'|[A-Z]+/g, (part) => (part.startsWith("'") ? part : part.toLowerCase()))
    .replace(/::(text|jsonb|time without time zone)(\[\])?/g, '')
    .replace(/= any \(array\[([^\]]*)\]\)/g, 'in ($1)')
    .replace(/(references \w+)\(/g, '$1 (')
    .replaceAll(' ~~ ', ' like ')
    .replaceAll('timestamp with time zone', 'timestamptz')
    .replaceAll('time without time zone', 'time')
    .replaceAll(' using btree', '')

/** The comment lines above a table (`party`), a column (`party.name`) or an index, as the latest migration words them. */
type Comments = Map<string, string[]>

function readComments(): Comments {
  const comments: Comments = new Map()
  const folder = new URL('../migrations/', import.meta.url)
  for (const file of readdirSync(folder).sort()) {
    let table = ''
    let comment: string[] = []
    for (const line of readFileSync(new URL(file, folder), 'utf8').split('\n')) {
      const [, namedTable, rest] = /^(?:create|alter) table (\w+)(.*)/.exec(line) ?? []
      table = namedTable ?? table
      if (/^\s*--/.test(line)) comment.push(line.trim())
      // The comment above `alter table debt` belongs to the column that the next line adds.
      else if (rest !== '') {
        const [, object, column] =
          /^create (?:table|index|unique index) (\w+)|^(?:alter table \w+)? +(?:add column |add )?(\w+)/.exec(
            line,
          ) ?? []
        if (comment.length) comments.set(object ?? `${table}.${column}`, comment)
        comment = []
      }
    }
  }
  return comments
}
