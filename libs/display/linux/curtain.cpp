#include "display/linux/curtain.h"

#include <xcb/composite.h>
#include <xcb/shape.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <optional>

#include "platform/errors.h"

namespace qz::platform::x11 {
namespace {

constexpr auto selection = "_QZ_CURTAIN";    // owned by the curtain's window while it is up
constexpr auto above = "_QZ_ABOVE_CURTAIN";  // on windows that it leaves free
constexpr auto painting = "_QZ_PAINTING";    // on the curtain's window: where the whole desktop is painted

constexpr std::uint8_t kind_of(const xcb_generic_event_t& event) { return event.response_type & 0x7f; }

xcb_window_t make_window(const Connection& link, xcb_window_t parent, std::uint32_t background_kind,
                         std::uint32_t background) {
    xcb_window_t window = xcb_generate_id(link);
    const std::uint32_t values[] = {background, 1};
    xcb_create_window(link, XCB_COPY_FROM_PARENT, window, parent, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                      XCB_COPY_FROM_PARENT, background_kind | XCB_CW_OVERRIDE_REDIRECT, values);
    return window;
}

void let_clicks_through(const Connection& link, xcb_window_t window) {
    xcb_shape_rectangles(link, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_INPUT, XCB_CLIP_ORDERING_UNSORTED, window, 0, 0, 0,
                         nullptr);
}

std::vector<xcb_window_t> windows_in(const Connection& link, xcb_window_t parent) {  // bottom to top
    auto tree = answer(link, xcb_query_tree_reply, xcb_query_tree(link, parent));
    if (!tree) return {};
    auto* first = xcb_query_tree_children(tree.get());
    return {first, first + xcb_query_tree_children_length(tree.get())};
}

// Where a window lies; nothing when it is not to be seen.
std::optional<Rect> visible_place(const Connection& link, xcb_window_t window) {
    auto state = answer(link, xcb_get_window_attributes_reply, xcb_get_window_attributes(link, window));
    auto place = answer(link, xcb_get_geometry_reply, xcb_get_geometry(link, window));
    if (!state || !place || state->map_state != XCB_MAP_STATE_VIEWABLE ||
        state->_class != XCB_WINDOW_CLASS_INPUT_OUTPUT)
        return {};
    return Rect{place->x + place->border_width, place->y + place->border_width, place->width, place->height};
}

}  // namespace

Result<std::unique_ptr<Curtain>> Curtain::raise() {
    std::unique_ptr<Curtain> curtain(new Curtain);
    auto& link = curtain->link_;
    if (!link.alive()) return no_display();
    if (!link.extension(&xcb_composite_id) || !link.extension(&xcb_shape_id) || !link.extension(&xcb_xfixes_id))
        return fail("экран нельзя закрыть", missing);
    answer(link, xcb_composite_query_version_reply, xcb_composite_query_version(link, 0, 4));
    answer(link, xcb_xfixes_query_version_reply, xcb_xfixes_query_version(link, 5, 0));
    // From here on every window keeps a picture of its own, whatever covers it: the layer does already.
    xcb_composite_redirect_subwindows(link, link.root(), XCB_COMPOSITE_REDIRECT_AUTOMATIC);
    auto layer =
        answer(link, xcb_composite_get_overlay_window_reply, xcb_composite_get_overlay_window(link, link.root()));
    if (!layer) return fail("экран нельзя закрыть", busy);
    curtain->layer_ = layer->overlay_win;
    xcb_composite_redirect_subwindows(link, curtain->layer_, XCB_COMPOSITE_REDIRECT_AUTOMATIC);

    const std::uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;
    for (auto parent : {link.root(), curtain->layer_})
        xcb_change_window_attributes(link, parent, XCB_CW_EVENT_MASK, &events);
    curtain->wallpaper_ = make_window(link, link.root(), XCB_CW_BACK_PIXMAP, XCB_BACK_PIXMAP_PARENT_RELATIVE);
    curtain->over_windows_ = make_window(link, link.root(), XCB_CW_BACK_PIXEL, link.screen()->black_pixel);
    curtain->over_layer_ = make_window(link, curtain->layer_, XCB_CW_BACK_PIXEL, link.screen()->black_pixel);
    for (auto window : {curtain->wallpaper_, curtain->layer_, curtain->over_windows_, curtain->over_layer_})
        let_clicks_through(link, window);
    curtain->cover();
    // Those who capture must know before anything turns black.
    curtain->announce(curtain->find_painting());
    for (auto window : {curtain->over_windows_, curtain->over_layer_}) xcb_map_window(link, window);
    if (!visible_place(link, curtain->over_windows_)) return fail("экран нельзя закрыть");
    return curtain;
}

Curtain::~Curtain() {
    if (!over_windows_) return;
    for (auto window : {over_layer_, over_windows_, wallpaper_}) xcb_destroy_window(link_, window);
    xcb_composite_unredirect_subwindows(link_, layer_, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
    xcb_composite_release_overlay_window(link_, link_.root());
    xcb_composite_unredirect_subwindows(link_, link_.root(), XCB_COMPOSITE_REDIRECT_AUTOMATIC);
    answer(link_, xcb_get_input_focus_reply, xcb_get_input_focus(link_));  // answered when all that is done
}

int Curtain::handle() const { return xcb_get_file_descriptor(link_); }

// Some composite managers paint in a window of their own in the layer.
xcb_window_t Curtain::find_painting() const {
    const auto whole = visible_place(link_, link_.root());
    for (auto window : windows_in(link_, layer_))
        if (window != over_layer_ && whole && visible_place(link_, window) == whole) return window;
    return 0;
}

// A manager's painting has what no window has: title bars, panels, menus. There our own window must not be in it, yet
// black for the person should the painting end.
void Curtain::announce(xcb_window_t found) {
    painting_ = found;
    xcb_change_property(link_, XCB_PROP_MODE_REPLACE, over_windows_, link_.atom(painting), XCB_ATOM_WINDOW, 32, 1,
                        &found);
    const std::uint32_t opacity = found ? 0 : ~0u;
    xcb_change_property(link_, XCB_PROP_MODE_REPLACE, over_windows_, link_.atom("_NET_WM_WINDOW_OPACITY"),
                        XCB_ATOM_CARDINAL, 32, 1, &opacity);
    found ? xcb_unmap_window(link_, wallpaper_) : xcb_map_window(link_, wallpaper_);
    xcb_set_selection_owner(link_, over_windows_, link_.atom(selection), XCB_CURRENT_TIME);
}

void Curtain::cover() {
    auto size = answer(link_, xcb_get_geometry_reply, xcb_get_geometry(link_, link_.root()));
    if (!size) return;
    std::vector<xcb_rectangle_t> free;
    for (auto window : windows_in(link_, link_.root())) {
        if (link_.values(window, above).empty()) continue;
        if (auto place = visible_place(link_, window))
            free.push_back({std::int16_t(place->x), std::int16_t(place->y), std::uint16_t(place->width),
                            std::uint16_t(place->height)});
    }
    // Larger than the screen: GNOME puts its panel away for a window that just fills it.
    constexpr int edge = 1;
    auto stack = [&](xcb_window_t window, std::uint32_t where) {
        const std::uint32_t values[] = {std::uint32_t(-edge), std::uint32_t(-edge), size->width + 2u * edge,
                                        size->height + 2u * edge, where};
        xcb_configure_window(link_, window,
                             XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y | XCB_CONFIG_WINDOW_WIDTH |
                                 XCB_CONFIG_WINDOW_HEIGHT | XCB_CONFIG_WINDOW_STACK_MODE,
                             values);
    };
    stack(wallpaper_, XCB_STACK_MODE_BELOW);
    stack(over_windows_, XCB_STACK_MODE_ABOVE);
    stack(over_layer_, XCB_STACK_MODE_ABOVE);
    // A composite manager paints the free windows into the layer. Without one they lie below it.
    auto manager =
        answer(link_, xcb_get_selection_owner_reply, xcb_get_selection_owner(link_, link_.atom("_NET_WM_CM_S0")));
    bool painted = manager && manager->owner;
    auto region = xcb_generate_id(link_), open = xcb_generate_id(link_);
    const xcb_rectangle_t all{-edge, -edge, std::uint16_t(size->width + 2 * edge),
                              std::uint16_t(size->height + 2 * edge)};
    xcb_xfixes_create_region(link_, region, 1, &all);
    xcb_xfixes_create_region(link_, open, std::uint32_t(free.size()), free.data());
    xcb_xfixes_subtract_region(link_, region, open, region);
    for (auto window : {over_windows_, over_layer_})
        xcb_xfixes_set_window_shape_region(link_, window, XCB_SHAPE_SK_BOUNDING, edge, edge, region);
    if (!painted) xcb_xfixes_set_window_shape_region(link_, layer_, XCB_SHAPE_SK_BOUNDING, 0, 0, region);
    xcb_xfixes_destroy_region(link_, region);
    xcb_xfixes_destroy_region(link_, open);
    xcb_flush(link_);
}

void Curtain::keep() {
    bool disturbed = false;
    while (Owned<xcb_generic_event_t> event{xcb_poll_for_event(link_)}) {
        if (kind_of(*event) == XCB_MAP_NOTIFY)
            disturbed |= reinterpret_cast<xcb_map_notify_event_t*>(event.get())->window != over_windows_;
        if (kind_of(*event) == XCB_UNMAP_NOTIFY)
            disturbed |= reinterpret_cast<xcb_unmap_notify_event_t*>(event.get())->window == painting_;
        if (kind_of(*event) == XCB_CONFIGURE_NOTIFY) {
            auto window = reinterpret_cast<xcb_configure_notify_event_t*>(event.get())->window;
            disturbed |= window == link_.root() || !link_.values(window, above).empty();
        }
    }
    if (!disturbed) return;
    if (const auto found = find_painting(); found != painting_) announce(found);
    cover();
}

void keep_above_curtain(const Connection& link, xcb_window_t window) {
    const std::uint32_t yes = 1;
    xcb_change_property(link, XCB_PROP_MODE_REPLACE, window, link.atom(above), XCB_ATOM_CARDINAL, 32, 1, &yes);
    xcb_flush(link);
}

xcb_window_t curtain_window(const Connection& link) {
    auto owner = answer(link, xcb_get_selection_owner_reply, xcb_get_selection_owner(link, link.atom(selection)));
    return owner ? owner->owner : 0;
}

std::uint8_t watch_curtain(const Connection& link) {
    xcb_xfixes_select_selection_input(link, link.root(), link.atom(selection),
                                      XCB_XFIXES_SELECTION_EVENT_MASK_SET_SELECTION_OWNER |
                                          XCB_XFIXES_SELECTION_EVENT_MASK_SELECTION_WINDOW_DESTROY |
                                          XCB_XFIXES_SELECTION_EVENT_MASK_SELECTION_CLIENT_CLOSE);
    return link.extension(&xcb_xfixes_id)->first_event + XCB_XFIXES_SELECTION_NOTIFY;
}

UnderCurtain::UnderCurtain(const Connection& link, const Rect& area, xcb_window_t curtain)
    : link_(link), area_(area), curtain_(curtain) {
    damage_event_ = link.extension(&xcb_damage_id)->first_event + XCB_DAMAGE_NOTIFY;
    shape_event_ = link.extension(&xcb_shape_id)->first_event + XCB_SHAPE_NOTIFY;
    answer(link, xcb_render_query_version_reply, xcb_render_query_version(link, 0, 11));
    auto known = answer(link, xcb_render_query_pict_formats_reply, xcb_render_query_pict_formats(link));
    if (known) {
        for (auto screen = xcb_render_query_pict_formats_screens_iterator(known.get()); screen.rem;
             xcb_render_pictscreen_next(&screen))
            for (auto depth = xcb_render_pictscreen_depths_iterator(screen.data); depth.rem;
                 xcb_render_pictdepth_next(&depth))
                for (auto visual = xcb_render_pictdepth_visuals_iterator(depth.data); visual.rem;
                     xcb_render_pictvisual_next(&visual))
                    formats_[visual.data->visual] = {visual.data->format, depth.data->depth == 32};
    }
    pixmap_ = xcb_generate_id(link);
    xcb_create_pixmap(link, link.screen()->root_depth, pixmap_, link.root(), area.width, area.height);
    target_ = xcb_generate_id(link);
    xcb_render_create_picture(link, target_, pixmap_, formats_[link.screen()->root_visual].number, 0, nullptr);
    list_windows();
}

UnderCurtain::~UnderCurtain() {
    drop_layers();
    xcb_render_free_picture(link_, target_);
    xcb_free_pixmap(link_, pixmap_);
}

void UnderCurtain::drop_layers() {
    for (auto& layer : layers_) {
        xcb_damage_destroy(link_, layer.damage);
        xcb_render_free_picture(link_, layer.source);
    }
    layers_.clear();
}

void UnderCurtain::list_windows() {
    drop_layers();
    outdated_ = false;
    const auto painted = link_.values(curtain_, painting);
    const bool whole = !painted.empty() && painted[0];
    for (auto window : whole ? painted : windows_in(link_, link_.root())) {
        if (window == curtain_) continue;
        auto look = answer(link_, xcb_get_window_attributes_reply, xcb_get_window_attributes(link_, window));
        auto place = visible_place(link_, window);
        if (!look || !place || overlap(*place, area_).empty()) continue;
        Layer layer{window, *place, xcb_generate_id(link_), xcb_generate_id(link_),
                    !whole && formats_[look->visual].transparent};
        const std::uint32_t with_children = XCB_SUBWINDOW_MODE_INCLUDE_INFERIORS;
        xcb_render_create_picture(link_, layer.source, window, formats_[look->visual].number,
                                  XCB_RENDER_CP_SUBWINDOW_MODE, &with_children);
        xcb_shape_select_input(link_, window, 1);
        xcb_damage_create(link_, layer.damage, window, XCB_DAMAGE_REPORT_LEVEL_NON_EMPTY);
        layers_.push_back(layer);
    }
}

Rect UnderCurtain::take(const xcb_generic_event_t& event) {
    if (kind_of(event) == damage_event_) {
        auto damage = reinterpret_cast<const xcb_damage_notify_event_t&>(event).damage;
        auto layer = std::ranges::find(layers_, damage, &Layer::damage);
        if (layer == layers_.end()) return {};
        xcb_damage_subtract(link_, damage, XCB_NONE, XCB_NONE);
        return overlap(layer->place, area_);
    }
    if (kind_of(event) == shape_event_) return area_;
    switch (kind_of(event)) {
        case XCB_MAP_NOTIFY:
        case XCB_UNMAP_NOTIFY:
        case XCB_CONFIGURE_NOTIFY:
        case XCB_DESTROY_NOTIFY:
        case XCB_CIRCULATE_NOTIFY:
            outdated_ = true;
            return area_;
        default:
            return {};
    }
}

xcb_drawable_t UnderCurtain::picture() {
    if (outdated_) list_windows();
    const auto shape = xcb_generate_id(link_);
    for (const auto& layer : layers_) {
        const auto x = std::int16_t(layer.place.x - area_.x), y = std::int16_t(layer.place.y - area_.y);
        // Not every display heeds the shape of what is copied, but all keep to the shape of where it goes.
        xcb_xfixes_create_region_from_window(link_, shape, layer.window, XCB_SHAPE_SK_BOUNDING);
        xcb_xfixes_set_picture_clip_region(link_, target_, shape, x, y);
        xcb_xfixes_destroy_region(link_, shape);
        xcb_render_composite(link_, layer.transparent ? XCB_RENDER_PICT_OP_OVER : XCB_RENDER_PICT_OP_SRC, layer.source,
                             XCB_NONE, target_, 0, 0, 0, 0, x, y, layer.place.width, layer.place.height);
    }
    return pixmap_;
}

}  // namespace qz::platform::x11
