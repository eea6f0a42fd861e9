import { usePathname } from '../../api/tab-nav';
import { EmptyState } from '../../kit/empty-state';
import { findPage, NOT_FOUND_PAGE } from '../../navigation/pages';

/** Stands in for a screen that isn't built yet. */
export function NotBuilt() {
  const { label, icon } = findPage(usePathname()) ?? NOT_FOUND_PAGE;
  return (
    <div className="mx-auto max-w-[1040px] px-5 pt-8 @3xl:px-8">
      <h1 className="mb-6 text-xl font-semibold text-ink">{label}</h1>
      <EmptyState icon={icon} title="This page isn’t built yet." />
    </div>
  );
}
