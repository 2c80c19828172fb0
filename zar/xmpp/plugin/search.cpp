/*
 * Finds out which directories can be searched, sends searches to them and turns the answers into
 * records. A discovered component is asked for its fields, and each usable answer enters it into
 * the list of its search type, together with the kind of search it offers. A search without an
 * address goes to the first listed service that offers its kind, so it fails until such an answer
 * has come. The lists and the set of services with forms share one lock, which is released before
 * a request is sent. The free functions convert between the wire format and the records and hold
 * no state.
 */
#include "zar/xmpp/plugin/search.h"

#include <algorithm>

#include "zar/xmpp/answers.h"
#include "zar/xmpp/plugin/discovery.h"

namespace {

using Query = ZarXmppAdvancedSearchQuery;
using Description = ZarXmppAdvancedSearchFieldDescriptionType;

constexpr char kFormType[] = "FORM_TYPE";

/// What can be asked without a form.
struct PlainField {
  const char *name, *label;
  // A pointer to the member, so that one table serves both to see which fields an answer has and
  // to fill in a query.
  std::optional<std::string> ZarXmppSearchQuery::*value;
};
constexpr PlainField kPlainFields[] = {{"first", "Given Name", &ZarXmppSearchQuery::first},
                                       {"last", "Family Name", &ZarXmppSearchQuery::last},
                                       {"nick", "Nickname", &ZarXmppSearchQuery::nick},
                                       {"email", "Email Address", &ZarXmppSearchQuery::email}};

/// With the names of a vCard, which a portal's records have too.
ZarSearchRecord recordOf(const ZarXmppSearchItem& item) {
  // "Ada" and "Lovelace" give "Ada Lovelace"; a last name alone gets no space before it. Empty
  // values are left out of the record, while the jid is always in it.
  std::string name = item.first.value_or("");
  if (const std::string last = item.last.value_or(""); !last.empty()) name += (name.empty() ? "" : " ") + last;
  ZarSearchRecord record;
  ZarSearchRecordAdd(record, "jid", item.jid);
  for (const auto& [field, value] : {std::pair("FN", name), std::pair("NICKNAME", item.nick.value_or("")),
                                     std::pair("EMAIL", item.email.value_or(""))}) {
    if (!value.empty()) ZarSearchRecordAdd(record, field, value);
  }
  return record;
}

std::vector<Description> describe(const ZarXmppDataFormFields& reported) {
  std::vector<Description> fields;
  for (const auto& field : reported.field) {
    auto& description = fields.emplace_back();
    description.name = field.var.value_or("");
    description.desc = field.label.value_or("");
  }
  return fields;
}

/// The result of a search that failed; nothing for one that succeeded.
std::optional<ZarSearchResult> failureOf(const std::optional<ZarXmppIq>& answer) {
  const auto status = ZarXmppAnswerGetResult(answer, ZarSearchStatus::MiscRemoteError);
  return status == ZarSearchStatus::Ok ? std::nullopt : std::optional(ZarSearchResult{.status = status});
}

}  // namespace

// ---- what the directories can be asked

ZarSearchForm ZarSearchFormRead(const ZarXmppAdvancedSearchFormType& form) {
  ZarSearchForm result{.returnFields = form.returnfields.fielddescription,
                       .orderbyFields = form.orderbyfields.fielddescription};
  for (const auto& field : form.searchfields.queryfield) {
    // A field that names no type gets the value-initialized one, so readers of the form needn't
    // handle a missing type.
    result.searchFields.push_back(
        {field.name, field.desc, field.options, field.type.value_or(ZarXmppAdvancedSearchQueryFieldTypeAttrsType{})});
  }
  return result;
}

ZarXmppAdvancedSearchFormType ZarSearchFormWrite(const ZarSearchForm& form) {
  ZarXmppAdvancedSearchFormType result;
  result.returnfields.fielddescription = form.returnFields;
  result.orderbyfields.fielddescription = form.orderbyFields;
  for (const auto& field : form.searchFields) {
    auto& element = result.searchfields.queryfield.emplace_back();
    element.name = field.name;
    element.desc = field.label;
    element.type = field.type;
    element.options = field.options;
  }
  return result;
}

std::vector<ZarSearchFieldDescription> ZarSimpleSearchFieldsRead(const ZarXmppSearchQuery& answer) {
  std::vector<ZarSearchFieldDescription> fields;
  // A form takes precedence: plain fields beside it are ignored. Without one, a field counts as
  // soon as its element is present, even if that is empty, because services list their fields as
  // empty elements.
  if (!answer.form) {
    for (const PlainField& field : kPlainFields) {
      if (answer.*field.value) fields.push_back({field.name, field.label});
    }
    return fields;
  }
  for (const auto& field : answer.form->field) {
    // Skips what a user can't fill in: the form's own marker, hidden fields and fixed text, and
    // also fields without a name, which couldn't be sent back. A field without a label shows its
    // name instead.
    if (!field.var || field.var == kFormType || field.type == "hidden" || field.type == "fixed") continue;
    auto& description = fields.emplace_back(ZarSearchFieldDescription{*field.var, field.label.value_or(*field.var)});
    for (const auto& option : field.option) description.options.push_back(option.value);
  }
  return fields;
}

template <class Change>
void ZarXmppSearchManagement::change(ZarSearchType type, const std::string& address, Change change) {
  // The change runs under the lock, which isn't recursive, so it must not call services(),
  // resolve() or send(). It may touch servicesWithForm_ for the same reason.
  const std::lock_guard guard(lock_);
  // The type's number is the index, so the search types have to stay within 0 to 2 unless the
  // array grows.
  auto& services = services_[static_cast<std::size_t>(type)];
  auto known = std::ranges::find(services, address, &ZarSearchService::address);
  // New services go to the end. The list thus keeps the order in which answers came, and resolve()
  // prefers the earliest.
  if (known == services.end()) known = services.insert(known, ZarSearchService{.address = address});
  change(*known);
}

void ZarXmppSearchManagement::componentFound(const ZarXmppRemoteComponent& component) {
  const std::string& address = component.name;
  const bool hasSimple = ZarXmppRemoteComponentOffers(component, zar_xmpp_search_xsd.xmlns),
             hasAdvanced = ZarXmppRemoteComponentOffers(component, zar_xmpp_advancedsearch_xsd.xmlns);
  {
    // Removes the service where it has lost a kind of search. For the others it is asked again below.
    const auto hasLostSearch = [&](const ZarSearchService& known) {
      // Losing one kind removes the whole entry, not just that kind. A service that had both and
      // now has only the simple search is erased here, then entered again by the answer to the
      // simple question, without the advanced fields.
      return known.address == address &&
             ((known.offersSimpleSearch && !hasSimple) || (known.offersAdvancedSearch && !hasAdvanced));
    };
    // The block ends the lock before the requests below, whose answers take it again in change().
    const std::lock_guard guard(lock_);
    for (auto& services : services_) std::erase_if(services, hasLostSearch);
  }
  if (hasSimple) {
    // A component that serves rooms is taken for a directory of rooms, any other for one of users.
    // The simple search has no type of its own to ask for.
    const bool hasRooms = ZarXmppRemoteComponentOffers(component, zar_xmpp_muc_xsd.xmlns);
    stream_->request({.to = address, .type = ZarXmppIqAttrsType::get, .payload = ZarXmppSearchQuery{}},
                     [weak = weak_from_this(), address, hasRooms](const auto& answer) {
                       // The answer may come after this object has gone, so the handler holds it
                       // weakly and then does nothing. An answer without a query leaves the lists
                       // as they are.
                       const auto self = weak.lock();
                       const auto* query = ZarXmppAnswerGet<ZarXmppSearchQuery>(answer);
                       if (!self || !query) return;
                       self->change(hasRooms ? ZarSearchType::Room : ZarSearchType::User, address,
                                    [&](ZarSearchService& service) {
                                      service.simpleFields = ZarSimpleSearchFieldsRead(*query);
                                      if (query->form) self->servicesWithForm_.insert(address);
                                      service.offersSimpleSearch = true;
                                    });
                     });
  }
  if (!hasAdvanced) return;
  // Each type is asked for separately, and the service enters only the lists for which it returned
  // a form. One that knows users but not messages therefore appears in the first list alone.
  for (const auto type : {ZarSearchType::User, ZarSearchType::Room, ZarSearchType::Message}) {
    // The cast carries the number over unchanged, so both enumerations must give the same values
    // to the same types. The search itself relies on this too.
    const ZarXmppAdvancedSearchGetFieldsType question{
        static_cast<ZarXmppAdvancedSearchGetFieldsTypeAttrsSearchtype>(type)};
    stream_->request({.to = address, .type = ZarXmppIqAttrsType::get, .payload = Query{question}},
                     [weak = weak_from_this(), address, type](const auto& answer) {
                       const auto self = weak.lock();
                       const auto* query = ZarXmppAnswerGet<Query>(answer);
                       const auto* form = query ? std::get_if<ZarXmppAdvancedSearchFormType>(&query->request) : nullptr;
                       if (!self || !form) return;
                       self->change(type, address, [&](ZarSearchService& service) {
                         ZarSearchForm fields = ZarSearchFormRead(*form);
                         service.advancedFields = std::move(fields.searchFields);
                         service.returnFields = std::move(fields.returnFields);
                         service.orderbyFields = std::move(fields.orderbyFields);
                         service.offersAdvancedSearch = true;
                       });
                     });
  }
}

std::vector<ZarSearchService> ZarXmppSearchManagement::services(ZarSearchType type) const {
  const std::lock_guard guard(lock_);
  // Returns a copy, which callers can go through without the lock while answers change the
  // original.
  return services_[static_cast<std::size_t>(type)];
}

/// Empty when nobody offers such a search.
std::string ZarXmppSearchManagement::resolve(const std::optional<std::string>& address, ZarSearchType type,
                                             bool ZarSearchService::*offers) const {
  // A given address is taken as it is, even if no such service is known.
  if (address) return *address;
  const auto all = services(type);
  const auto found = std::ranges::find_if(all, offers);
  return found == all.end() ? "" : found->address;
}

// ---- searches

ZarXmppSearchQuery ZarSimpleSearchWrite(const std::vector<ZarSearchFieldValue>& fields, bool asForm) {
  ZarXmppSearchQuery query;
  if (!asForm) {
    for (const auto& [name, value] : fields) {
      // Without a form only the four names of the table can be sent. Other names are dropped
      // silently, and of two values for one name the last counts.
      const auto field = std::ranges::find(kPlainFields, name, &PlainField::name);
      if (field != std::end(kPlainFields)) query.*field->value = value;
    }
    return query;
  }
  auto& form = query.form.emplace(ZarXmppDataForm{.type = ZarXmppDataFormType::submit});
  // The hidden first field tells the service which kind of form this is. After it, names go out
  // unchecked, since the service itself defined them.
  form.field.push_back({.var = kFormType, .type = "hidden", .value = {std::string(zar_xmpp_search_xsd.xmlns)}});
  for (const auto& [name, value] : fields) form.field.push_back({.var = name, .value = {value}});
  return query;
}

ZarSearchResult ZarSimpleSearchRead(const ZarXmppSearchQuery& answer, ZarXmppSearchPage page) {
  ZarSearchResult result;
  if (answer.form) {
    if (answer.form->reported) result.reported = describe(*answer.form->reported);
    for (const auto& item : answer.form->item) {
      auto& record = result.records.emplace_back();
      for (const auto& field : item.field) {
        // A field with several values adds one entry for each under the same name. Fields without
        // a name are added under an empty one.
        for (const auto& value : field.value) ZarSearchRecordAdd(record, field.var.value_or(""), value);
      }
    }
  }
  for (const auto& item : answer.item) result.records.push_back(recordOf(item));
  // Counted before the page is cut out, so the caller learns the total. Status follows the total
  // as well: a page beyond the end is empty but still Ok.
  result.count = static_cast<std::uint32_t>(result.records.size());
  result.status = result.count == 0 ? ZarSearchStatus::NoRecords : ZarSearchStatus::Ok;
  // Limits the start to the number of records, since an iterator past the end would be invalid.
  // With 25 records, start 20 and size 10 leave the last 5; start 30 erases all 25.
  const auto begin = result.records.begin(), start = begin + std::min(page.start, result.count);
  result.records.erase(begin, start);
  // A size of 0 leaves no records, only their count.
  if (page.size < result.records.size()) result.records.resize(page.size);
  return result;
}

bool ZarXmppSearchManagement::send(const ZarSimpleSearchRequest& request, ZarXmppSearchPage page) {
  const std::string address =
      resolve(request.serviceAddress, request.searchType, &ZarSearchService::offersSimpleSearch);
  // After false the callback isn't called, so the caller has to report the failure itself.
  if (address.empty() || !request.callback) return false;
  std::unique_lock guard(lock_);
  // Decides the format: fields given to a service with a form must go back as a form. An address
  // that hasn't answered yet gets plain fields.
  const bool takesForm = servicesWithForm_.contains(address);
  guard.unlock();
  return stream_->request(
      {.to = address, .type = ZarXmppIqAttrsType::set, .payload = ZarSimpleSearchWrite(request.fields, takesForm)},
      [callback = request.callback, page](const auto& answer) {
        if (const auto failure = failureOf(answer)) return callback(*failure);
        const auto* found = ZarXmppAnswerGet<ZarXmppSearchQuery>(answer);
        // The request succeeded, yet the answer holds no query that could be read.
        callback(found ? ZarSimpleSearchRead(*found, page)
                       : ZarSearchResult{.status = ZarSearchStatus::MiscLocalError});
      });
}

bool ZarXmppSearchManagement::send(const ZarSearchRequest& request, ZarXmppSearchPage page) {
  const std::string address =
      resolve(request.serviceAddress, request.searchType, &ZarSearchService::offersAdvancedSearch);
  if (address.empty() || !request.callback) return false;
  // Here the service cuts out the page itself, so start and size go with the question and the
  // answer is used as it comes.
  const ZarXmppAdvancedSearchSearchType search{
      .searchtype = static_cast<ZarXmppAdvancedSearchSearchTypeAttrsSearchtype>(request.searchType),
      .find = request.find,
      .return_ = {
          .offset = page.start, .max = page.size, .returnfield = request.returnFields, .orderby = request.orderby}};
  return stream_->request(
      {.to = address, .type = ZarXmppIqAttrsType::set, .payload = Query{search}},
      [callback = request.callback](const auto& answer) {
        if (const auto failure = failureOf(answer)) return callback(*failure);
        const auto* query = ZarXmppAnswerGet<Query>(answer);
        const auto* found = query ? std::get_if<ZarXmppAdvancedSearchResultType>(&query->request) : nullptr;
        if (!found) return callback({.status = ZarSearchStatus::MiscLocalError});
        callback({.reported = found->reported ? found->reported->fielddescription : std::vector<Description>{},
                  .records = found->record,
                  .count = found->count,
                  .status = found->count == 0 ? ZarSearchStatus::NoRecords : ZarSearchStatus::Ok});
      });
}
