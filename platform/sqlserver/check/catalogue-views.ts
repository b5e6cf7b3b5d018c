/**
 * The views that describe a database or the server: information_schema, sys and the one table of msdb. They are
 * queries over the catalogue tables of the database file, so joins between them run inside SQLite.
 */
import { hostname } from 'node:os';
import type { CompileContext, OpenDatabase } from '../context.ts';
import type { ObjectName } from '../tree/nodes.ts';
import type { SqlType } from '../types.ts';
import { quote } from './catalogue.ts';

interface CatalogueColumn {
  name: string;
  type: SqlType;
  nullable: boolean;
  /**
   * Present and true for a column declared `variant`, absent otherwise. Its `type` is
   * nvarchar(4000), so this mark alone tells it from a plain text of that length.
   */
  variant?: boolean;
}

/**
 * The two texts must be changed together: in each entry below, `columns` names the output columns
 * of `sql` in the same order. Besides `@`, a query may hold `#database`, which becomes the name of
 * the asked database as a quoted text, and `#id`, which becomes its number.
 */
interface ViewText {
  /** Name, type and `?` for each column that may be NULL. */
  columns: string;
  /** `@` before a name stands for the schema of the database that is asked. */
  sql: string;
}

/**
 * The words that may follow a column name in `columns`, without the `?`. viewColumns looks them up
 * with no check, so a misspelt word would leave a column whose type is undefined, and nothing
 * fails at that point.
 */
const columnTypes: Record<string, SqlType> = {
  int: { name: 'int' },
  smallint: { name: 'smallint' },
  bigint: { name: 'bigint' },
  bit: { name: 'bit' },
  name: { name: 'nvarchar', length: 128 },
  word: { name: 'nvarchar', length: 60 },
  path: { name: 'nvarchar', length: 260 },
  text: { name: 'nvarchar', length: 'max' },
  code: { name: 'varchar', length: 3 },
  bytes: { name: 'varbinary', length: 85 },
  variant: { name: 'nvarchar', length: 4000 },
};

/** Type, its number, and its bytes, digits and decimals where the column doesn't say them. */
const storedTypes: [name: string, id: number, bytes: number, precision: number, scale: number][] = [
  ['bit', 104, 1, 1, 0],
  ['smallint', 52, 2, 5, 0],
  ['int', 56, 4, 10, 0],
  ['bigint', 127, 8, 19, 0],
  ['numeric', 108, 17, 38, 38],
  ['float', 62, 8, 53, 0],
  ['date', 40, 3, 10, 0],
  ['datetime', 61, 8, 23, 3],
  ['datetime2', 42, 8, 27, 7],
  ['datetimeoffset', 43, 10, 34, 7],
  ['varbinary', 165, 8000, 0, 0],
  ['varchar', 167, 8000, 0, 0],
  ['nvarchar', 231, 8000, 0, 0],
];

/**
 * storedTypes as a SQL table in parentheses, ready to stand after `from` or `join`. Its first row
 * reads `select 'bit' as name, 104 as id, 1 as bytes, 1 as precision, 0 as scale`. The column
 * views use an inner join by name, so a column whose stored type has no row here would drop out of
 * sys.columns and information_schema.columns without an error.
 */
const types = `(${storedTypes
  .map(
    ([name, id, bytes, precision, scale]) =>
      `select '${name}' as name, ${id} as id, ${bytes} as bytes, ${precision} as precision, ${scale} as scale`,
  )
  .join(' union all ')})`;

/**
 * Bytes of a decimal by its digits. The first branch that holds wins, so the limits must rise: up
 * to 9 digits take 5 bytes, 10 to 19 take 9, 20 to 28 take 13, and more take 17. A numeric(18, 2)
 * therefore shows 9.
 */
const decimalBytes =
  'case when c.precision < 10 then 5 when c.precision < 20 then 9 when c.precision < 29 then 13 else 17 end';

/**
 * The max_length of sys.columns, for a query that calls the column row `c` and its type row `t`.
 * An nvarchar(50) gives 100, as a character takes two bytes, and a varchar(50) gives 50. Without
 * precision and length the size comes from `t`, 4 for an int. The test for -1, which marks a text
 * without limit, must come before the doubling, or nvarchar(max) would show -2.
 */
const columnBytes = `case
  when c.precision is not null then ${decimalBytes}
  when c.length is null then t.bytes
  when c.length = -1 then -1
  when c.type = 'nvarchar' then c.length * 2
  else c.length end`;

/**
 * SQL Server's type column is two characters wide, so a one-letter type gets a blank behind it,
 * while `PK` stays as it is. Conditions in `where` still see the stored value without the blank,
 * because SQLite takes a column of the table before an alias of the select list.
 */
const objectType = "case when length(type) = 1 then type || ' ' else type end";

/**
 * Must keep step with the select list of `objects`, which fills these columns for sys.objects,
 * sys.tables and sys.views.
 */
const objectColumns = 'object_id int, name name, schema_id int, type code, is_ms_shipped bit';

/**
 * `which` is put into the query as it stands, so it must be a SQL condition over the columns of
 * `$objects`; `1` lets every row through. The fixed schema_id 1 is the row `dbo` of sys.schemas,
 * so a join between the two finds its partner.
 */
const objects = (which: string) =>
  `select id as object_id, name, 1 as schema_id, ${objectType} as type, 0 as is_ms_shipped
   from @"$objects" where ${which}`;

/**
 * Constraints, triggers and sequences lie in the same `$objects`, so the views of
 * information_schema that list tables or their columns read this subquery instead, which leaves
 * them out.
 */
const tableRows = `select t.id, t.name, t.type from @"$objects" as t where t.type in ('U', 'V')`;

const fileColumns = 'file_id int, type smallint, type_desc word, name name, physical_name path, size int';

/**
 * Keys are in small letters, because catalogueView lowers the asked name before it looks here.
 * server_databases and server_files carry no `@`, so they are not read from the schema of the
 * asked database; sys.database_files picks its rows by `#id`. sys.indexes adds a HEAP row with
 * index_id 0 for each table without a clustered index, and `2 - clustered` gives type 1 for a
 * clustered index and 2 for others. suspect_pages has its columns but, through `where 0`, never a
 * row.
 */
const views: Record<string, ViewText> = {
  'information_schema.tables': {
    columns: 'table_catalog name, table_schema name, table_name name, table_type word',
    sql: `select #database as table_catalog, 'dbo' as table_schema, name as table_name,
            case type when 'U' then 'BASE TABLE' else 'VIEW' end as table_type from (${tableRows})`,
  },
  'information_schema.views': {
    columns: 'table_catalog name, table_schema name, table_name name',
    sql: `select #database as table_catalog, 'dbo' as table_schema, name as table_name
          from @"$objects" where type = 'V'`,
  },
  'information_schema.columns': {
    columns:
      'table_catalog name, table_schema name, table_name name, column_name name, ordinal_position int, ' +
      'column_default text?, is_nullable code, data_type name, character_maximum_length int?, ' +
      'numeric_precision int?, numeric_scale int?',
    sql: `select #database as table_catalog, 'dbo' as table_schema, o.name as table_name, c.name as column_name,
            row_number() over (partition by c.object order by c.id) as ordinal_position,
            d.text as column_default, case c.nullable when 1 then 'YES' else 'NO' end as is_nullable,
            c.type as data_type, c.length as character_maximum_length,
            case when c.type in ('smallint', 'int', 'bigint', 'float') then t.precision else c.precision end
              as numeric_precision,
            case when c.type in ('smallint', 'int', 'bigint') then 0 else c.scale end as numeric_scale
          from @"$columns" as c
            join (${tableRows}) as o on o.id = c.object
            join ${types} as t on t.name = c.type
            left join @"$objects" as d on d.id = c.default_id`,
  },
  'information_schema.table_constraints': {
    columns:
      'constraint_catalog name, constraint_schema name, constraint_name name, table_catalog name, ' +
      'table_schema name, table_name name, constraint_type word',
    sql: `select #database as constraint_catalog, 'dbo' as constraint_schema, k.name as constraint_name,
            #database as table_catalog, 'dbo' as table_schema, o.name as table_name,
            case k.type when 'PK' then 'PRIMARY KEY' when 'UQ' then 'UNIQUE' when 'F' then 'FOREIGN KEY'
              else 'CHECK' end as constraint_type
          from @"$objects" as k join @"$objects" as o on o.id = k.parent
          where k.type in ('PK', 'UQ', 'F', 'C')`,
  },
  'sys.objects': { columns: `${objectColumns}, parent_object_id int`, sql: objectsWithParents() },
  'sys.tables': { columns: objectColumns, sql: objects("type = 'U'") },
  'sys.views': { columns: objectColumns, sql: objects("type = 'V'") },
  'sys.triggers': {
    columns: 'object_id int, name name, parent_id int, type code, is_ms_shipped bit, is_disabled bit',
    sql: `select id as object_id, name, parent as parent_id, type, 0 as is_ms_shipped, disabled as is_disabled
          from @"$objects" where type = 'TR'`,
  },
  'sys.schemas': {
    columns: 'schema_id int, name name',
    sql: `select 1 as schema_id, 'dbo' as name union all select 2, 'guest'
          union all select 3, 'INFORMATION_SCHEMA' union all select 4, 'sys'`,
  },
  'sys.types': {
    columns: 'user_type_id int, system_type_id int, name name',
    sql: `select id as user_type_id, id as system_type_id, name from ${types}`,
  },
  'sys.columns': {
    columns:
      'object_id int, column_id int, name name, user_type_id int, system_type_id int, max_length smallint, ' +
      'precision int, scale int, is_nullable bit, is_identity bit, is_computed bit, default_object_id int',
    sql: `select c.object as object_id, c.id as column_id, c.name, t.id as user_type_id, t.id as system_type_id,
            ${columnBytes} as max_length, coalesce(c.precision, t.precision) as precision,
            coalesce(c.scale, t.scale) as scale, c.nullable as is_nullable, c.seed is not null as is_identity,
            0 as is_computed, coalesce(c.default_id, 0) as default_object_id
          from @"$columns" as c join ${types} as t on t.name = c.type`,
  },
  'sys.identity_columns': {
    columns: 'object_id int, column_id int, name name, last_value variant?',
    sql: `select c.object as object_id, c.id as column_id, c.name, cast(n.last as text) as last_value
          from @"$columns" as c left join @"$counters" as n on n.id = c.object where c.seed is not null`,
  },
  'sys.indexes': {
    columns:
      'object_id int, index_id int, name name?, type int, type_desc word, is_unique bit, is_primary_key bit, ' +
      'is_unique_constraint bit, has_filter bit, filter_definition text?',
    sql: `select object as object_id, id as index_id, name, 2 - clustered as type,
            case clustered when 1 then 'CLUSTERED' else 'NONCLUSTERED' end as type_desc, is_unique,
            kind = 'primary-key' as is_primary_key, kind = 'unique' as is_unique_constraint,
            filter is not null as has_filter, filter as filter_definition
          from @"$indexes"
          union all
          select id, 0, null, 0, 'HEAP', 0, 0, 0, 0, null from @"$objects" as o
          where type = 'U' and not exists (select 1 from @"$indexes" where object = o.id and clustered = 1)`,
  },
  'sys.index_columns': {
    columns:
      'object_id int, index_id int, index_column_id int, column_id int, key_ordinal int, is_descending_key bit, ' +
      'is_included_column bit',
    sql: `select object as object_id, index_id, position as index_column_id, column_id,
            case included when 1 then 0 else position end as key_ordinal, descending as is_descending_key,
            included as is_included_column from @"$index_columns"`,
  },
  'sys.foreign_keys': {
    columns:
      'object_id int, name name, schema_id int, parent_object_id int, referenced_object_id int, is_disabled bit, ' +
      'delete_referential_action int, delete_referential_action_desc word',
    sql: `select o.id as object_id, o.name, 1 as schema_id, k.object as parent_object_id,
            k.target as referenced_object_id, o.disabled as is_disabled,
            case k.on_delete when 'cascade' then 1 when 'set null' then 2 else 0 end as delete_referential_action,
            upper(replace(k.on_delete, ' ', '_')) as delete_referential_action_desc
          from @"$foreign_keys" as k join @"$objects" as o on o.id = k.id`,
  },
  'sys.foreign_key_columns': {
    columns:
      'constraint_object_id int, constraint_column_id int, parent_object_id int, parent_column_id int, ' +
      'referenced_object_id int, referenced_column_id int',
    sql: `select c.key_id as constraint_object_id, c.position as constraint_column_id,
            k.object as parent_object_id, c.column_id as parent_column_id, k.target as referenced_object_id,
            c.target_column_id as referenced_column_id
          from @"$foreign_key_columns" as c join @"$foreign_keys" as k on k.id = c.key_id`,
  },
  'sys.default_constraints': {
    columns:
      'object_id int, name name, schema_id int, parent_object_id int, parent_column_id int, definition text',
    sql: `select o.id as object_id, o.name, 1 as schema_id, o.parent as parent_object_id,
            c.id as parent_column_id, o.text as definition
          from @"$objects" as o join @"$columns" as c on c.object = o.parent and c.default_id = o.id
          where o.type = 'D'`,
  },
  'sys.check_constraints': {
    columns:
      'object_id int, name name, schema_id int, parent_object_id int, is_disabled bit, definition text',
    sql: `select id as object_id, name, 1 as schema_id, parent as parent_object_id, disabled as is_disabled,
            text as definition from @"$objects" where type = 'C'`,
  },
  'sys.sequences': {
    columns:
      'object_id int, name name, schema_id int, start_value variant, increment variant, current_value variant, ' +
      'is_cached bit',
    sql: `select o.id as object_id, o.name, 1 as schema_id, o.detail ->> 'start' as start_value,
            o.detail ->> 'increment' as increment,
            cast(coalesce(n.last, o.detail ->> 'start') as text) as current_value,
            coalesce(o.detail ->> 'cached', 1) as is_cached
          from @"$objects" as o left join @"$counters" as n on n.id = o.id where o.type = 'SO'`,
  },
  'sys.databases': {
    columns:
      'database_id int, name name, state_desc word, owner_sid bytes, compatibility_level int, ' +
      'is_auto_close_on bit, recovery_model_desc word',
    sql: `select database_id, name, state_desc, owner_sid, 150 as compatibility_level,
            0 as is_auto_close_on, 'SIMPLE' as recovery_model_desc from server_databases`,
  },
  'sys.master_files': {
    columns: `database_id int, ${fileColumns}`,
    sql: 'select database_id, file_id, type, type_desc, name, physical_name, size from server_files',
  },
  'sys.database_files': {
    columns: fileColumns,
    sql: `select file_id, type, type_desc, name, physical_name, size from server_files where database_id = #id`,
  },
  'msdb.dbo.suspect_pages': {
    columns: 'database_id int, file_id int, page_id bigint, event_type int',
    sql: 'select 0 as database_id, 0 as file_id, 0 as page_id, 0 as event_type where 0',
  },
};

/**
 * Must stay a function declaration: `views` calls it while being built, above this line, which
 * works because declarations are hoisted. `objects` is a constant and must therefore stand before
 * `views`.
 */
function objectsWithParents(): string {
  // Given a plain string, replace changes the first match alone, here the ` from ` behind the
  // select list, so the extra column lands at the end, where sys.objects declares it. An earlier `
  // from ` inside the select list of `objects` would put the column in the wrong place.
  return objects('1').replace(' from ', ', parent as parent_object_id from ');
}

/** The query and columns of a catalogue view, or null when the name means something else. */
export function catalogueView(
  name: ObjectName,
  context: CompileContext,
): { sql: string; columns: CatalogueColumn[] } | null {
  const parts = name.parts.map((part) => part.toLowerCase());
  // The whole name goes first, which is how the three-part key of suspect_pages is found.
  // Otherwise the last two parts count: `shop.sys.tables` is no key, but `sys.tables` is. A bare
  // `tables` finds nothing, since the keys hold a schema.
  const view = views[parts.join('.')] ?? views[parts.slice(-2).join('.')];
  // The length is tested apart from the lookup, because a name of four parts, such as
  // `other.shop.sys.tables`, would match by its last two.
  if (!view || parts.length > 3) return null;
  // Names of two parts, those with an empty first part and those in msdb are answered with the
  // current database. For suspect_pages the choice makes no difference, as its query has no
  // placeholder.
  const other = parts.length === 3 && parts[0] && parts[0] !== 'msdb' ? parts[0] : null;
  const database = other ? context.findDatabase(other) : context.database;
  // When findDatabase gives null, so does this line, and the caller can't tell that case from a
  // name that is no catalogue view.
  return database && { sql: viewSql(view, database, context), columns: viewColumns(view) };
}

/**
 * With the schema `main`, `@"$objects"` becomes `"main"."$objects"`. The double quote is part of
 * the pattern, so an `@` before an unquoted name would stay in the query. A database called `it's`
 * turns `#database` into `'it''s'`.
 */
function viewSql(view: ViewText, database: OpenDatabase, context: CompileContext): string {
  const schema = quote(context.schemaOf(database));
  return view.sql
    .replaceAll('@"', `${schema}."`)
    .replaceAll('#database', `'${database.name.replaceAll("'", "''")}'`)
    .replaceAll('#id', String(database.id));
}

/**
 * Reads the short notation of `columns`: `last_value variant?` gives the name last_value and the
 * type nvarchar(4000), with nullable and variant both true.
 */
function viewColumns(view: ViewText): CatalogueColumn[] {
  // The separator is a comma and one blank, also where a text is joined from several pieces: a
  // piece that ends without the blank would run two columns together.
  return view.columns.split(', ').map((text) => {
    const [name = '', type = ''] = text.split(' ');
    const word = type.replace('?', '');
    return {
      name,
      type: columnTypes[word]!,
      nullable: type.endsWith('?'),
      ...(word === 'variant' && { variant: true }),
    };
  });
}

/** Answers of SERVERPROPERTY, by name in small letters. */
export const serverProperties: Record<string, string | null> = {
  engineedition: '4',
  edition: 'Express Edition (64-bit)',
  productversion: '13.0.5026.0',
  servername: hostname(),
  machinename: hostname(),
  instancename: null,
  collation: 'SQL_Latin1_General_CP1_CI_AS',
  // Of this server alone: what can't be opened is set aside when it is dropped, and its files stay.
  keepsdamagedfiles: '1',
};
