/** All production models, with what the chosen one makes, uses and costs. */

import { useDeferredValue, useMemo, useState } from 'react';
import type { ManufacturingBom } from '../../../contract/manufacturing-records.ts';
import { formatAmountFixed2 } from '../../../shared/formats.ts';
import { ask, bridge } from '../../bridge.ts';
import { Button } from '../../controls/button.tsx';
import { Num } from '../../controls/number.tsx';
import { askUser, tellUser } from '../../controls/questions.tsx';
import { Empty } from '../../controls/status.tsx';
import { describeFailure } from '../../failures.ts';
import { DirectoryWindow } from '../../kits/directory/directory-window.tsx';
import { Tree, useExpanded } from '../../kits/directory/tree.tsx';
import { replyOf } from '../../kits/replies.ts';
import { useList } from '../../kits/use-list.tsx';
import { MODEL_TREE_WIDTH_STORAGE_KEY } from '../../page-storage.ts';
import type { ScreenProps } from '../../routes.ts';
import { productsOf } from '../manufacturing-bom-card/model-form.ts';
import {
  CONTENTS,
  contentsFolder,
  findModels,
  modelLabel,
  MODELS,
  modelsFolder,
  type ModelNode,
} from './model-contents.ts';

const openCard = ({ id }: ManufacturingBom) =>
  void bridge().openManufacturingBomCardWindow?.({ bomId: String(id) });

async function removeModel(model: ManufacturingBom): Promise<void> {
  const isSure = await askUser({
    title: 'تأكيد حذف نموذج التصنيع',
    text: `سيتم حذف ${modelLabel(model)}.`,
    sign: 'delete',
    confirm: 'تأكيد الحذف',
  });
  if (!isSure) return;
  const answer = await ask('deleteManufacturingBom', { id: model.id, updatedAt: model.updatedAt });
  const failure = 'تعذر حذف نموذج التصنيع';
  if (!answer.ok) await tellUser(failure, describeFailure(answer.error, failure), 'error');
}

const shared = {
  keyOf: ({ key }: ModelNode) => key,
  describe: (node: ModelNode) => node,
  childrenOf: ({ children }: ModelNode) => children,
  toggleNames: ['فتح المجلد', 'إغلاق المجلد'] as const,
};

function ModelDetails({ model }: { model: ManufacturingBom }) {
  const [expanded, toggle] = useExpanded([CONTENTS]);
  const [selectedKey, setSelectedKey] = useState('');
  const nodes = useMemo(() => [contentsFolder(model)], [model]);
  const costs = model.extraCosts.reduce((sum, { amount }) => sum + amount, 0);
  return (
    <>
      <dl className="facts panel--pad">
        <dt>النموذج</dt>
        <dd>{modelLabel(model)}</dd>
        <dt>المواد المصنعة</dt>
        <dd>{productsOf(model).length}</dd>
        <dt>المواد الأولية</dt>
        <dd>{model.lines.length}</dd>
        <dt>التكاليف الإضافية</dt>
        <dd>
          <Num>{formatAmountFixed2(costs)}</Num>
        </dd>
      </dl>
      <Tree
        {...shared}
        label="محتوى نموذج التصنيع"
        nodes={nodes}
        expanded={expanded}
        selectedKey={selectedKey}
        onToggle={({ key }) => toggle(key)}
        onSelect={(node) => setSelectedKey(node?.key ?? '')}
        onOpen={() => openCard(model)}
      />
      {model.notes && <p className="panel__foot">{model.notes}</p>}
    </>
  );
}

export default function ManufacturingBomDirectoryWindow({ onClose }: ScreenProps) {
  const list = useList<ManufacturingBom>(
    'نماذج التصنيع',
    () => replyOf(ask('listManufacturingBoms'), 'boms'),
    ['manufacturing-bom'],
  );
  const search = useState('');
  const [expanded, toggle] = useExpanded([MODELS]);
  const [selectedId, setSelectedId] = useState<number | null>(null);
  const wanted = useDeferredValue(search[0]);
  const nodes = useMemo(
    () => [modelsFolder(list.items, findModels(list.items, wanted))],
    [list.items, wanted],
  );
  // It stays chosen while the search hides it.
  const selected = list.items.find(({ id }) => id === selectedId) ?? list.items[0];
  return (
    <DirectoryWindow
      title="دليل نماذج التصنيع"
      onClose={onClose}
      search={search}
      tools={
        <>
          <Button
            icon="new"
            label="نموذج جديد"
            onClick={() => void bridge().openManufacturingBomCardWindow?.({ action: 'new' })}
          />
          <Button
            icon="open"
            label="فتح البطاقة"
            disabled={!selected}
            onClick={() => selected && openCard(selected)}
          />
          <Button
            kind="danger"
            icon="delete"
            label="حذف"
            disabled={!selected}
            onClick={() => selected && void removeModel(selected)}
          />
          <Button icon="refresh" label="تحديث" busy={list.isLoading} onClick={list.read} />
        </>
      }
      treeLabel="شجرة نماذج التصنيع"
      contentLabel="تفاصيل نموذج التصنيع"
      resized="شجرة نماذج التصنيع"
      widthKey={MODEL_TREE_WIDTH_STORAGE_KEY}
      tree={
        <Tree
          {...shared}
          label="شجرة نماذج التصنيع"
          nodes={nodes}
          expanded={expanded}
          selectedKey={selected ? String(selected.id) : ''}
          onToggle={({ key }) => toggle(key)}
          onSelect={(node) => node?.model && setSelectedId(node.model.id)}
          onOpen={(node) => (node.model ? openCard(node.model) : toggle(node.key))}
        />
      }
      content={
        selected ? (
          <ModelDetails key={selected.id} model={selected} />
        ) : (
          <Empty loading={list.isLoading}>
            {list.isLoading ? 'جاري تحميل النماذج' : list.message || 'لا توجد نماذج تصنيع'}
          </Empty>
        )
      }
    />
  );
}
